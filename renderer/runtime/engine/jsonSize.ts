/** Deeper data would overflow the stack when it is copied to the worker. */
const MAX_DEPTH = 256
/** The memory that each object or array takes in addition to its text. */
const CONTAINER_BYTES = 64

export type JsonSizeProjection =
  | { ok: true; bytes: number }
  | { ok: false; reason: 'unsupported' | 'too large' }

interface Projection {
  bytes: number
  readonly budget: number
  /**
   * The objects that contain the current value. Finding the value among them means a cycle; repetitions
   * elsewhere are fine.
   */
  readonly path: Set<object>
}

/**
 * Calculates the size of a value's JSON text, at two bytes per character, plus the memory of its objects and
 * arrays, without building the text. Rejects functions, and objects that would lose content when they are
 * copied to a worker or written as JSON, such as maps.
 */
export function projectJsonSize(value: unknown, byteBudget: number): JsonSizeProjection {
  const projection: Projection = { bytes: 0, budget: byteBudget, path: new Set() }
  const isMeasured = measureJsonValue(value, false, 0, projection)
  if (projection.bytes > byteBudget) return { ok: false, reason: 'too large' }
  return isMeasured ? { ok: true, bytes: projection.bytes } : { ok: false, reason: 'unsupported' }
}

/**
 * Adds the size of a value and its contents to the total in `projection`. Returns false to stop: the value
 * can't be represented as JSON, or the budget is exceeded.
 */
function measureJsonValue(
  value: unknown,
  mayBeAbsent: boolean,
  depth: number,
  projection: Projection,
): boolean {
  if (depth > MAX_DEPTH) return false
  switch (typeof value) {
    case 'string':
      return add(projection, textBytes(value, projection))
    case 'number':
      return add(projection, Number.isFinite(value) ? 2 * String(value).length : 8)
    case 'boolean':
      return add(projection, value ? 8 : 10)
    case 'undefined':
      return mayBeAbsent && add(projection, 8)
    case 'object':
      return value === null ? add(projection, 8) : measureObject(value, depth, projection)
    default:
      return false
  }
}

function measureObject(value: object, depth: number, projection: Projection): boolean {
  if (projection.path.has(value)) return false
  const isList = Array.isArray(value)
  const prototype: unknown = Object.getPrototypeOf(value)
  if (!isList && prototype !== Object.prototype && prototype !== null) {
    return measureWrapped(value, prototype, depth, projection)
  }
  projection.path.add(value)
  const isMeasured =
    add(projection, CONTAINER_BYTES + 4) &&
    (isList ? measureElements(value, depth, projection) : measureMembers(value, depth, projection))
  projection.path.delete(value)
  return isMeasured
}

/**
 * The prototypes of built-in objects that JSON writes as plain values, such as a date. Other objects can
 * inherit from them, too. `Object.prototype.toString` returns the text on the right only for real instances.
 */
const wrappers = new Map<unknown, string>([
  [Date.prototype, '[object Date]'],
  [String.prototype, '[object String]'],
  [Number.prototype, '[object Number]'],
  [Boolean.prototype, '[object Boolean]'],
])

function measureWrapped(value: object, prototype: unknown, depth: number, projection: Projection): boolean {
  if (wrappers.get(prototype) !== Object.prototype.toString.call(value)) return false
  const wrapped: unknown = value.valueOf()
  if (prototype !== Date.prototype) {
    return add(projection, CONTAINER_BYTES) && measureJsonValue(wrapped, false, depth + 1, projection)
  }
  return !Number.isNaN(wrapped) && add(projection, 2 * JSON.stringify(value).length)
}

function measureElements(elements: readonly unknown[], depth: number, projection: Projection): boolean {
  for (let index = 0; index < elements.length; index++) {
    if (index > 0) projection.bytes += 2
    const element = Object.getOwnPropertyDescriptor(elements, index)
    if (element?.get || element?.set) return false
    // JSON writes a hole in an array like an undefined element.
    if (!measureJsonValue(element?.value, true, depth + 1, projection)) return false
  }
  return true
}

function measureMembers(members: object, depth: number, projection: Projection): boolean {
  let isFirst = true
  for (const key of Object.keys(members)) {
    const member = Object.getOwnPropertyDescriptor(members, key)
    if (!member || member.get || member.set) return false
    const value: unknown = member.value
    if (value === undefined) continue
    if (!isFirst) projection.bytes += 2
    isFirst = false
    // Add the size of the key with its quotes, and of the colon.
    if (!add(projection, textBytes(key, projection) + 2)) return false
    if (!measureJsonValue(value, false, depth + 1, projection)) return false
  }
  return true
}

function add(projection: Projection, bytes: number): boolean {
  projection.bytes += bytes
  return projection.bytes <= projection.budget
}

const mayNeedEscape = /["\\\u0000-\u001f\ud800-\udfff]/

function textBytes(text: string, { bytes, budget }: Projection): number {
  const atLeast = 2 * (text.length + 2)
  // Searching a text for characters that JSON has to escape is slow, so skip that if the budget is exceeded.
  return bytes + atLeast > budget || !mayNeedEscape.test(text) ? atLeast : 2 * JSON.stringify(text).length
}
