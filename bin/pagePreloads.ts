import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Plugin, Rolldown } from 'vite'

const MARKER = /\s*<!-- preload (\S+) -->/g

/**
 * Makes the browser fetch all files of the client's start at once. Otherwise, it would only discover each
 * file when the previous one imports it, which costs a round trip per file on a slow connection.
 */
export function pagePreloads(): Plugin {
  return {
    name: 'quorvane-page-preloads',
    transformIndexHtml: {
      order: 'post',
      handler(html, { filename, bundle }) {
        const files = new Set<string>()
        for (const [, path = ''] of html.matchAll(MARKER)) {
          const module = fileURLToPath(new URL(path, pathToFileURL(filename)))
          if (bundle) addWithImports(files, chunkOf(module, bundle), bundle)
        }
        const isNew = (file: string) => !html.includes(`/${file}"`)
        return {
          html: html.replace(MARKER, ''),
          tags: [...files].filter(isNew).map((file) => ({
            tag: 'link',
            attrs: { rel: 'modulepreload', crossorigin: true, href: `/${file}` },
            injectTo: 'head',
          })),
        }
      },
    },
  }
}

type Bundle = Rolldown.OutputBundle

export function chunkOf(module: string, bundle: Bundle): string {
  const chunk = Object.values(bundle).find((file) => file.type === 'chunk' && file.facadeModuleId === module)
  if (!chunk) throw new Error(`${module} has no file of its own to preload.`)
  return chunk.fileName
}

export function addWithImports(files: Set<string>, fileName: string, bundle: Bundle) {
  const file = bundle[fileName]
  if (files.has(fileName) || file?.type !== 'chunk') return
  files.add(fileName)
  for (const imported of file.imports) addWithImports(files, imported, bundle)
}
