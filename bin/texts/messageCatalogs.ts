import { join } from 'node:path'
import { compileMessage } from '@lingui/message-utils/compileMessage'
import type { Plugin } from 'vite'
import { type Catalog, englishCatalog, LOCALES } from './englishCatalog.ts'
import { hostTextPattern, readHostTexts } from './findHostTexts.ts'
import {
  compileTranslations,
  readTranslations,
  translatedLanguages,
  translationFiles,
} from './translations.ts'

/** A virtual module with a function for each language except English, which loads the language's catalog. */
const TABLE = 'virtual:message-catalogs'
const CATALOG = 'virtual:messages/'
/**
 * A virtual module with the host's English texts. Clients recognize them in the host's answers, and show
 * their translations.
 */
const HOST_TEXTS = 'virtual:host-texts'

/**
 * Compiles the translations in `locales/` during the build. Production builds don't contain the message
 * compiler, and without it, placeholders would stay unfilled.
 */
export function messageCatalogs(): Plugin {
  return {
    name: 'quorvane-message-catalogs',
    enforce: 'pre',
    resolveId: (id) => (id === TABLE || id === HOST_TEXTS || id.startsWith(CATALOG) ? `\0${id}` : undefined),
    load(id) {
      if (id === `\0${TABLE}`) return catalogTable()
      if (id === `\0${HOST_TEXTS}`) return hostTextTable()
      if (!id.startsWith(`\0${CATALOG}`)) return
      const language = id.slice(CATALOG.length + 1)
      for (const file of translationFiles(language)) this.addWatchFile(join(LOCALES, language, file))
      const messages = compileTranslations(readTranslations(language), englishCatalog())
      return `export default ${JSON.stringify(messages)}`
    },
    transform(code, id) {
      if (!id.endsWith('/locales/en/keys.json')) return
      const messages = Object.entries(JSON.parse(code) as Catalog).map(([key, text]) => [
        key,
        compileMessage(text),
      ])
      return {
        code: `export default ${JSON.stringify(Object.fromEntries(messages))}`,
        map: null,
        moduleType: 'js',
      }
    },
  }
}

function catalogTable(): string {
  const rows = translatedLanguages().map((code) => `'${code}': () => import('${CATALOG}${code}')`)
  return `export default { ${rows.join(', ')} }`
}

/**
 * Returns the source of the module with the host's texts. Texts with a longer fixed part come first, since
 * “{name} is too large.” also matches longer sentences.
 */
function hostTextTable(): string {
  const { idOf } = englishCatalog()
  const ownLength = (text: string) => text.replace(/\{\w+\}/g, '').length
  const rows = [...readHostTexts().keys()]
    .sort((a, b) => ownLength(b) - ownLength(a))
    .map((text) => {
      const { pattern, names } = hostTextPattern(text)
      return `[${JSON.stringify(idOf(text))}, ${pattern}, ${JSON.stringify(names)}]`
    })
  return `export default [${rows.join(',\n')}]`
}
