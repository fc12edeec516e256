import { isRecord, type Fields } from '../../../contracts/helpers/isRecord.ts'

/* Hosts pass on what agents send without checking it, so a payload can contain anything. */

/** Returns the trimmed text. Undefined for blank text and for other values. */
export function trimmedText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined
}

/** Returns the first non-empty text among these fields, untrimmed. */
export function firstText(fields: Fields | undefined, ...keys: string[]): string | undefined {
  for (const key of keys) {
    const value = fields?.[key]
    if (typeof value === 'string' && value !== '') return value
  }
  return undefined
}

/** Returns the arguments of a tool call by name. Empty if the agent sent them in another form. */
export function argumentsOf(payload: Fields): Fields {
  return isRecord(payload.args) ? payload.args : {}
}
