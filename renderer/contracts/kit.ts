import * as z from 'zod'

/*
 * Building blocks of the record schemas. Building a schema takes about 25 µs and the contracts have thousands
 * of them, so the simple ones are shared and all others are `lazy`.
 */

/**
 * Delays building a schema until it is first used. Most windows need few of them, and building all would
 * noticeably slow down the start. The result can be used like the schema itself, except in its own
 * definition: a record that contains itself needs `z.lazy`.
 */
export function lazy<Schema extends z.ZodType>(build: () => Schema): Schema {
  return new Proxy<Pending>({ build }, onFirstUse) as unknown as Schema
}

type Pending = { build: () => z.ZodType; schema?: z.ZodType }
const onFirstUse: ProxyHandler<Pending> = {
  get: (pending, member) => Reflect.get((pending.schema ??= pending.build()), member),
  has: (pending, member) => member in (pending.schema ??= pending.build()),
}

export const text = z.string()
export const nonEmpty = z.string().min(1)
export const flag = z.boolean()
export const count = z.int().nonnegative()

/**
 * The content of a file. Checks the type's name, because `instanceof` fails for bytes that were created in
 * another window or frame.
 */
export const bytes = lazy(() =>
  z.custom<Uint8Array>(
    (value) => Object.prototype.toString.call(value) === '[object Uint8Array]',
    'must be bytes',
  ),
)

/**
 * Limits the length in UTF-16 code units. The library's own `min` and `max` count code points, so they would
 * accept a text that a host or an older client rejects.
 */
export function textUnits(min: number, max = Number.POSITIVE_INFINITY) {
  return z
    .string()
    .refine(
      (value) => value.length >= min && value.length <= max,
      max === Number.POSITIVE_INFINITY
        ? `must have at least ${min} characters`
        : `must have ${min} to ${max} characters`,
    )
}
