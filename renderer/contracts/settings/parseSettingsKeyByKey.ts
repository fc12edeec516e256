import { isRecord } from '../helpers/isRecord.ts'
import type * as z from 'zod'

/**
 * Reads a stored group of settings one key at a time, so that an invalid value only affects its own key. That
 * key gets its default, or stays absent if there is none.
 */
export function parseSettingsKeyByKey<Settings extends object>(
  shape: { readonly [Key in keyof Settings]-?: z.ZodType<Settings[Key]> },
  defaults: Settings,
  stored: unknown,
): Settings {
  const source = isRecord(stored) ? stored : {}
  const entries = (Object.keys(shape) as (keyof Settings & string)[]).flatMap((key) => {
    const parsed = shape[key].safeParse(source[key])
    const value = parsed.success ? parsed.data : defaults[key]
    return value === undefined ? [] : [[key, value]]
  })
  return Object.fromEntries(entries) as Settings
}

export function validItems<T>(schema: z.ZodType<T>, stored: unknown): T[] {
  return Array.isArray(stored)
    ? stored.flatMap((item: unknown) => {
        const parsed = schema.safeParse(item)
        return parsed.success ? [parsed.data] : []
      })
    : []
}

export function validEntries<T>(
  schema: z.ZodType<T>,
  stored: unknown,
  isValidKey: (key: string) => boolean = () => true,
): Record<string, T> {
  if (!isRecord(stored)) return {}
  const entries = Object.entries(stored).flatMap(([key, value]) => {
    const parsed = isValidKey(key) ? schema.safeParse(value) : undefined
    return parsed?.success ? [[key, parsed.data] as const] : []
  })
  return Object.fromEntries(entries)
}
