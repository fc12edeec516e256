import { ENGLISH_MESSAGE_TABLE, findHostText } from './catalogs.ts'
import { i18n } from './i18n.ts'
import { translateMessageKey } from './translateMessageKey.ts'

let keyByText: Map<string, string> | undefined

/**
 * Translates a message from the host if it equals the English text of one of the app's message keys.
 * Otherwise, returns undefined.
 */
export function lookupKnownMessage(
  text: string,
  translate: (key: string) => string = translateMessageKey,
): string | undefined {
  keyByText ??= new Map(Object.entries(ENGLISH_MESSAGE_TABLE).map(([key, english]) => [english, key]))
  const key = keyByText.get(text)
  return key === undefined ? undefined : translate(key)
}

/** Translates a host message if it is known, and leaves any other text as it is. */
export const translateKnownMessage = (text: string): string =>
  lookupKnownMessage(text) ?? translateHostText(text) ?? text

function translateHostText(text: string): string | undefined {
  const found = findHostText(text)
  return found && Object.hasOwn(i18n.messages, found.id) ? i18n._(found.id, found.values) : undefined
}
