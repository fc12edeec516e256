let depth = 0

/**
 * Whether projects and threads from a host are being applied, so that the changes must not be sent back to
 * the host.
 */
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
