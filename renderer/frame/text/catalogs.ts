import type { Messages } from '@lingui/core'
import type HostTexts from 'virtual:host-texts'
import { MESSAGE_CATALOG_IDS, type MessageKey } from './messageCatalogIds.ts'

/*
 * The English texts that the app looks up by a key. All other English texts are compiled into the code that
 * shows them. Without a bundler, as in benchmarks, `keys.json` can't be loaded, and the ids are shown
 * instead.
 */
const keyFiles: Record<string, Messages> = import.meta.env
  ? import.meta.glob<Messages>('../../../locales/en/keys.json', { eager: true, import: 'default' })
  : {}
const keyMessages = Object.entries(Object.values(keyFiles)[0] ?? {})

/** The English texts of the message keys, keyed by their ids in the translations. */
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

/**
 * Patterns that recognize the host's English messages, so that they can be translated. Not loaded for
 * English.
 */
let hostTexts: typeof HostTexts = []

/**
 * Longer texts from a host aren't translated, because comparing an agent's whole output with all known
 * messages would take seconds.
 */
const LONGEST_HOST_TEXT = 2000

/**
 * Finds the translatable message that matches a host's English text. Returns its id in the translations, and
 * the values of its placeholders.
 */
export function findHostText(sentence: string): { id: string; values: Record<string, string> } | undefined {
  if (sentence.length > LONGEST_HOST_TEXT) return undefined
  for (const [id, pattern, names] of hostTexts) {
    const found = pattern.exec(sentence)
    if (found)
      return { id, values: Object.fromEntries(names.map((name, index) => [name, found[index + 1]!])) }
  }
  return undefined
}

/**
 * Loads the translations of a language. Missing ones are replaced by the English texts, because they would
 * otherwise show as ids.
 */
export async function fetchCatalog(locale: string): Promise<Messages> {
  const { default: catalogs } = await import('virtual:message-catalogs')
  const load = catalogs[locale]
  if (!load) throw new Error(`There is no message catalog for "${locale}".`)
  const [{ default: translations }, said] = await Promise.all([load(), import('virtual:host-texts')])
  hostTexts = said.default
  return { ...englishCatalog, ...translations }
}
