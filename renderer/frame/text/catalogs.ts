import type { Messages } from '@lingui/core'
import type HostTexts from 'virtual:host-texts'
import { MESSAGE_CATALOG_IDS, type MessageKey } from './messageCatalogIds.ts'

/*
 * Only the message keys have their English here; every other text travels with the code that shows it.
 * `import.meta.env` is missing where no bundler runs (benchmarks): ids then stand in for these texts.
 */
const keyFiles: Record<string, Messages> = import.meta.env
  ? import.meta.glob<Messages>('../../../locales/en/keys.json', { eager: true, import: 'default' })
  : {}
const keyMessages = Object.entries(Object.values(keyFiles)[0] ?? {})

/** Messages of keys are looked up by id, like all others. */
export const englishCatalog: Messages = Object.fromEntries(
  keyMessages.map(([key, message]) => [MESSAGE_CATALOG_IDS[key as MessageKey].id, message]),
)

/** The English text of each message key, with its placeholders in braces. */
export const ENGLISH_MESSAGE_TABLE: Readonly<Record<string, string>> = Object.fromEntries(
  keyMessages.map(([key, message]) => [key, sourceText(message)]),
)

function sourceText(message: Messages[string]): string {
  if (typeof message === 'string') return message
  return message.map((part) => (typeof part === 'string' ? part : `{${part[0]}}`)).join('')
}

/** What hosts say, in English. Nobody who reads English needs to look it up. */
let hostTexts: typeof HostTexts = []

/** An agent's whole output would keep the patterns busy for seconds. */
const LONGEST_HOST_TEXT = 2000

/** The message of a host's sentence, and what is filled in there. */
export function findHostText(sentence: string): { id: string; values: Record<string, string> } | undefined {
  if (sentence.length > LONGEST_HOST_TEXT) return undefined
  for (const [id, pattern, names] of hostTexts) {
    const found = pattern.exec(sentence)
    if (found)
      return { id, values: Object.fromEntries(names.map((name, index) => [name, found[index + 1]!])) }
  }
  return undefined
}

/** Fetches a catalog. English stays underneath: a text not translated yet would otherwise show as its id. */
export async function fetchCatalog(locale: string): Promise<Messages> {
  const { default: catalogs } = await import('virtual:message-catalogs')
  const load = catalogs[locale]
  if (!load) throw new Error(`There is no message catalog for "${locale}".`)
  const [{ default: translations }, said] = await Promise.all([load(), import('virtual:host-texts')])
  hostTexts = said.default
  return { ...englishCatalog, ...translations }
}
