import { createHash } from 'node:crypto'

/** A page that shows this one in a frame could make people click on what they don't see. */
export const NO_FOREIGN_FRAMES = "frame-ancestors 'self'"

const INLINE_SCRIPT = /<script\b[^>]*>([\s\S]*?)<\/script>/gi

/**
 * The page shows what agents write and holds a token that opens shells, so only its own scripts may run. An
 * image from elsewhere would tell its site what an agent has read: the host fetches those for which somebody asks. Styles,
 * media, frames and connections are left free: they come from libraries, conversations and other hosts.
 */
export function pagePolicy(html: string): string {
  const scripts = [...html.matchAll(INLINE_SCRIPT)].flatMap(([, text]) => text || [])
  // Browsers hash the text as they parsed it.
  const hash = (text: string) => createHash('sha256').update(text.replace(/\r\n?/g, '\n')).digest('base64')
  const sources = ["'self'", "'wasm-unsafe-eval'", ...scripts.map((text) => `'sha256-${hash(text)}'`)]
  return [
    `script-src ${sources.join(' ')}`,
    // The last are files of this machine in its desktop windows.
    "img-src 'self' data: blob: quorvane-local:",
    "worker-src 'self' blob:",
    "base-uri 'self'",
    NO_FOREIGN_FRAMES,
  ].join('; ')
}
