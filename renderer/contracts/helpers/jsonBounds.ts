const MAX_DEPTH = 64

/**
 * Throws unless the value is plain JSON data of limited depth and size. For data from other programs that is
 * stored or sent.
 */
export function assertJsonWithinBounds(value: unknown, maxBytes: number): void {
  checkNode(value, 0, new Set())
  if (new TextEncoder().encode(JSON.stringify(value)).length > maxBytes) {
    throw new RangeError('JSON data exceeds the byte bound.')
  }
}

/**
 * Checks a value and everything in it. `path` contains the objects and lists around the value, to detect
 * cycles. It isn't an error if the same object occurs in several places without a cycle.
 */
function checkNode(node: unknown, depth: number, path: Set<object>): void {
  if (depth > MAX_DEPTH) throw new RangeError('JSON data exceeds the nesting bound.')
  if (node === null || typeof node === 'string' || typeof node === 'boolean' || Number.isFinite(node)) return
  if (typeof node !== 'object') throw new TypeError('Data must contain only JSON values.')
  if (path.has(node)) throw new TypeError('JSON data must not contain cycles.')
  if (!Array.isArray(node) && !isPlainObject(node))
    throw new TypeError('JSON data must contain plain objects.')
  if (Object.getOwnPropertySymbols(node).length > 0) throw new TypeError('Data must contain only JSON keys.')
  path.add(node)
  // Array.from also visits holes, which JSON would silently turn into null.
  const children: unknown[] = Array.isArray(node) ? Array.from(node) : Object.values(node)
  for (const child of children) checkNode(child, depth + 1, path)
  path.delete(node)
}

function isPlainObject(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
