import { HostError } from '../http/hostError.ts'

/** SQLite's error codes for READONLY, IOERR, FULL and CANTOPEN. */
const DISK_FAILURES = new Set([8, 10, 13, 14])

export function isDiskFailure(error: unknown): boolean {
  const { errcode = 0 } = (error ?? {}) as { errcode?: number }
  return DISK_FAILURES.has(errcode & 0xff)
}

/**
 * Runs a write that may fail if the disk is full or read-only. For data that can
 * be stored later or not at all.
 */
export function writeIfRoom(write: () => void): void {
  try {
    write()
  } catch (error) {
    if (!isDiskFailure(error)) throw error
  }
}

/** SQLite reports a full disk as SQLITE_FULL, not ENOSPC. */
const DATABASE_FULL = 13

export function isDiskFull(error: unknown): boolean {
  const { code, errcode } = (error ?? {}) as { code?: unknown; errcode?: unknown }
  return code === 'ENOSPC' || errcode === DATABASE_FULL
}

/**
 * Whether SQLite found the database file damaged. Compares messages, since errors from reading several rows
 * have no code.
 */
export const isDamage = (error: unknown): boolean =>
  error instanceof Error && /^(?:database disk image is malformed|file is not a database)/.test(error.message)

export const DAMAGED =
  "A part of the host's data file is damaged and can't be read. Quit Quorvane there, and replace quorvane.sqlite with a backup."

/**
 * Returns the error to show for a disk failure, or undefined for other errors. The user can repeat the failed
 * request, because it has changed nothing.
 */
export function explainDiskFailure(error: unknown): HostError | undefined {
  if (isDiskFull(error))
    return new HostError(507, 'ENOSPC', 'The disk of the host is full. Free some space, then try again.')
  if (isDamage(error)) return new HostError(500, 'data_damaged', DAMAGED)
  return isDiskFailure(error) ? unwritableDiskError() : undefined
}

export const unwritableDiskError = () =>
  new HostError(
    507,
    'unwritable',
    "The host can't write to its data folder. Check the disk and the folder's permissions, then try again.",
  )
