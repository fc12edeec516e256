import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { type Plugin, transformWithOxc } from 'vite'

const MARKER = /<!-- run (\S+) -->/g

/**
 * Puts the small scripts that must run before the first paint into the page itself. Each is a module with one
 * exported function and no imports, so that tests can call it.
 */
export function pageScripts(): Plugin {
  return {
    name: 'quorvane-page-scripts',
    transformIndexHtml: {
      order: 'pre',
      async handler(html, { filename }) {
        const markers = [...html.matchAll(MARKER)]
        const scripts = await Promise.all(
          markers.map(([, path = '']) => inlineScript(new URL(path, pathToFileURL(filename)))),
        )
        return html.replace(MARKER, () => scripts.shift() ?? '')
      },
    },
  }
}

async function inlineScript(address: URL): Promise<string> {
  const file = fileURLToPath(address)
  const { code } = await transformWithOxc(await readFile(file, 'utf8'), file, { sourcemap: false })
  const start = code.indexOf('export function')
  if (start < 0) throw new Error(`${basename(file)} must export one function.`)
  return `<script>(${code.slice(start + 'export '.length).trim()})()</script>`
}
