import { createHash } from 'node:crypto'

/** Prevents clickjacking: other sites must not show the page in a frame. */
export const NO_FOREIGN_FRAMES = "frame-ancestors 'self'"

const INLINE_SCRIPT = /<script\b[^>]*>([\s\S]*?)<\/script>/gi

/**
 * Returns the Content-Security-Policy of the page. The page shows agents' output and holds a token that can
 * open shells, so only its own scripts may run. Remote images are blocked, since their URLs could leak what
 * an agent has read; the host fetches the ones that the user asks for. Styles, media, frames and connections
 * are unrestricted: libraries, conversations and other hosts need them.
 */
export function pagePolicy(html: string): string {
  const scripts = [...html.matchAll(INLINE_SCRIPT)].flatMap(([, text]) => text || [])
  // Browsers hash the script after normalising its line endings.
  const hash = (text: string) => createHash('sha256').update(text.replace(/\r\n?/g, '\n')).digest('base64')
  const sources = ["'self'", "'wasm-unsafe-eval'", ...scripts.map((text) => `'sha256-${hash(text)}'`)]
  return [
    `script-src ${sources.join(' ')}`,
    // `quorvane-local:` serves local files in the desktop app's windows.
    "img-src 'self' data: blob: quorvane-local:",
    "worker-src 'self' blob:",
    "base-uri 'self'",
    NO_FOREIGN_FRAMES,
  ].join('; ')
}
