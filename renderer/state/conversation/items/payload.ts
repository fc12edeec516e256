import { isRecord, type Fields } from '../../../contracts/helpers/isRecord.ts'

/* Hosts pass on what agents send, so nothing inside a payload can be taken for granted. */

/** The trimmed text; nothing for blank ones and for values that are no text. */
export function trimmedText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined
}

/** The first non-empty text among these fields, as it stands. */
export function firstText(fields: Fields | undefined, ...keys: string[]): string | undefined {
  for (const key of keys) {
    const value = fields?.[key]
    if (typeof value === 'string' && value !== '') return value
  }
  return undefined
}

/** The arguments of a tool call, when they are named ones. */
export function argumentsOf(payload: Fields): Fields {
  return isRecord(payload.args) ? payload.args : {}
}
