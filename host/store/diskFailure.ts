/** The database's numbers for a file that is read-only, cannot be written, is full or cannot be opened. */
const DISK_FAILURES = new Set([8, 10, 13, 14])

export function isDiskFailure(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number }
  return DISK_FAILURES.has(errcode & 0xff)
}

/** For what may be stored later or never: the work goes on when the disk has no room for it. */
export function writeIfRoom(write: () => void): void {
  try {
    write()
  } catch (error) {
    if (!isDiskFailure(error)) throw error
  }
}
