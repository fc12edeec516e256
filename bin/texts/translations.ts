import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { compileMessage } from '@lingui/message-utils/compileMessage'
import { MESSAGE_CATALOG_IDS, type MessageKey } from '../../renderer/frame/text/messageCatalogIds.ts'
import { type Catalog, deriveId, type EnglishCatalog, LOCALES, readCatalog } from './englishCatalog.ts'

/** Returns the languages that have a folder, except for English. */
export const translatedLanguages = () =>
  readdirSync(LOCALES).filter((name) => name !== 'en' && !name.includes('.'))

/** Returns the files of a language. There may be several while it is being translated. */
export function translationFiles(language: string): string[] {
  const folder = join(LOCALES, language)
  const files = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.json')) : []
  return files.sort((a, b) => Number(b === 'messages.json') - Number(a === 'messages.json'))
}

export function readTranslations(language: string): Catalog {
  const catalogs = translationFiles(language).map((file) => readCatalog(`${language}/${file}`))
  return Object.assign({}, ...catalogs) as Catalog
}

/** The compiled messages of a language, by the ids under which the page looks them up. */
export function compileTranslations(translations: Catalog, { given, keys, idOf }: EnglishCatalog) {
  const messages: Record<string, unknown> = {}
  const lookUpIds = new Map(Object.values(given).map((english) => [deriveId(english), idOf(english)]))
  // An empty text hasn't been translated yet. Leave it out, so that the page shows the English one.
  for (const [id, text] of Object.entries(translations)) {
    if (text) messages[lookUpIds.get(id) ?? id] = compileMessage(text)
  }
  for (const [key, english] of Object.entries(keys)) {
    const text = translations[deriveId(english)]
    if (text) messages[MESSAGE_CATALOG_IDS[key as MessageKey].id] = compileMessage(text)
  }
  return messages
}
