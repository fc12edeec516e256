import type { Messages } from '@lingui/core'
import { MESSAGE_CATALOG_IDS, type MessageKey } from './messageCatalogIds.ts'

type CatalogFiles = Record<string, Messages>

/*
 * Only the message keys have their English here; every other text travels with the code that shows it.
 * `import.meta.env` is missing where no bundler runs (benchmarks): ids then stand in for these texts.
 */
const englishFiles: CatalogFiles = import.meta.env
  ? import.meta.glob<Messages>('../../../locales/en/keys.json', { eager: true, import: 'default' })
  : {}

const isKeyFile = (path: string) => path.endsWith('keys.json')

/** Joins the files of a locale. Messages of keys are looked up by id like all others. */
function joinFiles(files: CatalogFiles): Messages {
  const messages: Messages = {}
  for (const [path, texts] of Object.entries(files)) {
    if (!isKeyFile(path)) Object.assign(messages, texts)
  }
  for (const [key, text] of Object.entries(keyMessages(files))) {
    const id = MESSAGE_CATALOG_IDS[key as MessageKey]?.id
    if (id) messages[id] = text
  }
  return messages
}

function keyMessages(files: CatalogFiles): Messages {
  return Object.entries(files).find(([path]) => isKeyFile(path))?.[1] ?? {}
}

export const englishCatalog = joinFiles(englishFiles)

/** The English text of each message key, with its placeholders in braces. */
export const ENGLISH_MESSAGE_TABLE: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(keyMessages(englishFiles)).map(([key, message]) => [key, sourceText(message)]),
)

function sourceText(message: Messages[string]): string {
  if (typeof message === 'string') return message
  return message.map((part) => (typeof part === 'string' ? part : `{${part[0]}}`)).join('')
}

/** Fetches a catalog. English stays underneath: a text not translated yet would otherwise show as its id. */
export async function fetchCatalog(locale: string): Promise<Messages> {
  const { default: catalogs } = await import('virtual:message-catalogs')
  const load = catalogs[locale]
  if (!load) throw new Error(`There is no message catalog for "${locale}".`)
  const { default: files } = await load()
  return { ...englishCatalog, ...joinFiles(files) }
}
