/**
 * A fingerprint to detect whether a stored text has changed: its length and two 32-bit hashes. Not secure.
 */
export function textFingerprint(text: string): string {
  let fnv = 2166136261
  let djb = 5381
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index)
    fnv = Math.imul(fnv ^ unit, 16777619)
    djb = Math.imul(djb, 33) ^ unit
  }
  return `${text.length}:${(fnv >>> 0).toString(16)}:${(djb >>> 0).toString(16)}`
}
