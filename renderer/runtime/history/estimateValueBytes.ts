/*
 * Estimates how much memory a value takes. Records are treated as immutable, so the estimate of each object
 * is cached for the object's lifetime.
 */

const estimates = new WeakMap<object, number>()

const HEADER = 16
const REFERENCE = 8

export function estimateValueBytes(value: unknown): number {
  return estimate(value, new Set())
}

function estimate(value: unknown, met: Set<object>): number {
  switch (typeof value) {
    case 'undefined':
    case 'boolean':
      return 4
    case 'string':
      return HEADER + 2 * value.length
    case 'number':
    case 'symbol':
    case 'function':
      return 8
    case 'bigint':
      return 16
    case 'object':
      break
  }
  if (value === null) return 4
  // Already visited: count a shared object once, and stop at cycles.
  if (met.has(value)) return REFERENCE
  met.add(value)
  const known = estimates.get(value)
  if (known !== undefined) return known
  const bytes = HEADER + contentBytes(value, met)
  estimates.set(value, bytes)
  return bytes
}

function contentBytes(value: object, met: Set<object>): number {
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength
  if (value instanceof Date) return 0
  let bytes = 0
  if (Array.isArray(value)) {
    for (const element of value) bytes += estimate(element, met)
  } else if (value instanceof Map) {
    for (const [key, entry] of value) bytes += REFERENCE + estimate(key, met) + estimate(entry, met)
  } else if (value instanceof Set) {
    for (const element of value) bytes += REFERENCE + estimate(element, met)
  } else {
    for (const [key, entry] of Object.entries(value)) bytes += 16 + 2 * key.length + estimate(entry, met)
  }
  return bytes
}
