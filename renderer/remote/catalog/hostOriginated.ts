let depth = 0

/** Rows that came from a host are being applied: what changes now must not be sent back to it. */
export function isHostOriginatedApplication(): boolean {
  return depth > 0
}

export function runAsHostOriginated<Result>(apply: () => Result): Result {
  depth++
  try {
    return apply()
  } finally {
    depth--
  }
}
