import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { compileMessage } from '@lingui/message-utils/compileMessage'
import type { Plugin } from 'vite'
import { type Catalog, LOCALES } from './englishCatalog.ts'

/** A table of all languages but English, each of which loads as one file. */
const TABLE = 'virtual:message-catalogs'
const CATALOG = 'virtual:messages/'

/**
 * Turns `locales/<code>/<name>.json` into compiled messages. Raw catalogs would leave placeholders
 * unfilled in production builds, where the message compiler is left out.
 */
export function messageCatalogs(): Plugin {
  return {
    name: 'quorvane-message-catalogs',
    enforce: 'pre',
    resolveId: (id) => (id === TABLE || id.startsWith(CATALOG) ? `\0${id}` : undefined),
    load(id) {
      if (id === `\0${TABLE}`) return catalogTable()
      if (!id.startsWith(`\0${CATALOG}`)) return
      const folder = join(LOCALES, id.slice(CATALOG.length + 1))
      const files = readdirSync(folder).filter((file) => file.endsWith('.json'))
      const catalog = files.map((file) => {
        this.addWatchFile(join(folder, file))
        return [file, compileCatalog(readFileSync(join(folder, file), 'utf8'))]
      })
      return `export default ${JSON.stringify(Object.fromEntries(catalog))}`
    },
    transform(code, id) {
      if (!/\/locales\/[\w-]+\/[\w-]+\.json$/.test(id)) return
      return {
        code: `export default ${JSON.stringify(compileCatalog(code))}`,
        map: null,
        moduleType: 'js',
      }
    },
  }
}

function compileCatalog(text: string) {
  // An empty text waits for its translator; without it, English is shown.
  const messages = Object.entries(JSON.parse(text) as Catalog).filter(([, message]) => message)
  return Object.fromEntries(messages.map(([id, message]) => [id, compileMessage(message)]))
}

function catalogTable(): string {
  const codes = readdirSync(LOCALES).filter((code) => code !== 'en' && !code.includes('.'))
  const rows = codes.map((code) => `'${code}': () => import('${CATALOG}${code}')`)
  return `export default { ${rows.join(', ')} }`
}
