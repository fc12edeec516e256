import * as z from 'zod'

/*
 * The vocabulary of our records. Building a schema costs about 25 µs and the contracts hold thousands of them:
 * the leaves are shared, and everything else is `lazy`.
 */

/**
 * Delays building a record until something is checked with it: most windows use few of them, and building them all
 * would be felt at start. The result stands for the record everywhere but in the record's own definition (a record
 * that contains itself needs `z.lazy`).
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

/** The content of a file. Pages and workers have realms of their own, so the tag decides and not the class. */
export const bytes = lazy(() =>
  z.custom<Uint8Array>(
    (value) => Object.prototype.toString.call(value) === '[object Uint8Array]',
    'must be bytes',
  ),
)

/**
 * Length bounds in UTF-16 code units. The library's own `min` and `max` count code points, which would
 * let a text through that a host or an older client refuses.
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
