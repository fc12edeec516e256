import { i18n } from './i18n.ts'
import { isKnownMessageKey, translateMessageKey } from './translateMessageKey.ts'

/** A text that is not translated yet. The build makes one of each literal handed to `t`, `msg` or `rich`. */
export interface Message {
  readonly id: string
  /** The English, compiled. */
  readonly message: unknown
}

/** English written in place, a message key, or a message from a table. Any other string has no translation. */
export type Text<English extends string> = Message | (string extends English ? never : English)

/** A text in the active language: `t('Choose a folder on {machine}', { machine })`. */
export function t<English extends string>(text: Text<English>, values?: Record<string, unknown>): string {
  const message: Message | string = text
  if (typeof message !== 'string') return i18n._(message.id, values, { message: message.message as string })
  if (isKnownMessageKey(message)) return translateMessageKey(message, values)
  // Only where no build ran, as in benchmarks: the library compiles the English itself.
  return i18n._(message, values)
}

/**
 * Marks a text that `t` shows later, as in a table. The context tells translators which of two equal words is
 * meant: `msg('Open', 'state of a pull request')`.
 */
export function msg<English extends string>(english: Text<English>, _context?: string): Message {
  const message: Message | string = english
  return message as Message
}
