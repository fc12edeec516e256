import { i18n } from './i18n.ts'
import { isKnownMessageKey, translateMessageKey } from './translateMessageKey.ts'

/** A text that isn't translated yet. The build creates one from each literal in `t`, `msg` or `rich`. */
export interface Message {
  readonly id: string
  /** The compiled English text. */
  readonly message: unknown
}

/**
 * A text that can be translated: an English literal, a message key, or a message from a table. A string that
 * is only known at runtime doesn't compile, because it has no translation.
 */
export type Text<English extends string> = Message | (string extends English ? never : English)

/** Returns a text in the active language: `t('Choose a folder on {machine}', { machine })`. */
export function t<English extends string>(text: Text<English>, values?: Record<string, unknown>): string {
  const message: Message | string = text
  if (typeof message !== 'string') return i18n._(message.id, values, { message: message.message as string })
  if (isKnownMessageKey(message)) return translateMessageKey(message, values)
  // The text is still a plain string without a build, as in benchmarks. The library then compiles it itself.
  return i18n._(message, values)
}

/**
 * Marks a text that `t` shows later, for example from a table. The context tells translators which meaning of
 * an ambiguous word is meant: `msg('Open', 'state of a pull request')`.
 */
export function msg<English extends string>(english: Text<English>, _context?: string): Message {
  const message: Message | string = english
  return message as Message
}
