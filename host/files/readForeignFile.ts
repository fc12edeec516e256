import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import { open } from 'node:fs/promises'

/** More than any settings file needs. Callers that expect larger files pass their own limit. */
const MAX_BYTES = 16 * 1024 * 1024
/** How long to wait for a disk to respond. Sleeping disks need some seconds to wake up. */
const PATIENCE_MS = 15_000

/** `O_NONBLOCK` keeps a named pipe from blocking a thread until another program writes to it. */
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/**
 * Files whose disk doesn't respond. Each pending read blocks one of Node's few file system
 * threads, so don't start another.
 */
const silent = new Set<string>()

/**
 * Reads an untrusted file, written by a project, an agent or another program. Fails with `ENOTFILE` for pipes
 * and devices, `EFBIG` for files that are too large, and `ETIMEDOUT` if the disk doesn't respond.
 */
export function readForeignFile(path: string, maxBytes = MAX_BYTES): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    if (silent.has(path)) return reject(silence(path))
    const limit = setTimeout(() => {
      silent.add(path)
      reject(silence(path))
    }, PATIENCE_MS).unref()
    const end = () => {
      clearTimeout(limit)
      silent.delete(path)
    }
    read(path, maxBytes).finally(end).then(resolve, reject)
  })
}

/**
 * Whether `readForeignFile` refused to read a file that exists. Don't treat the file as missing then, because
 * other programs, such as Git, may still read it.
 */
export const isUnsafeFile = (error: unknown): boolean =>
  ['ENOTFILE', 'EFBIG', 'ETIMEDOUT'].includes((error as NodeJS.ErrnoException).code ?? '')

export const readForeignText = async (path: string, maxBytes?: number): Promise<string> =>
  (await readForeignFile(path, maxBytes)).toString('utf8')

/**
 * Like `readForeignText`, but synchronous. First make sure that the disk responds: see `silentFolders.ts`.
 */
export function readForeignTextSync(path: string, maxBytes = MAX_BYTES): string {
  const file = openSync(path, READ)
  try {
    requireReadable(path, fstatSync(file), maxBytes)
    return readFileSync(file, 'utf8')
  } finally {
    closeSync(file)
  }
}

async function read(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path, READ)
  try {
    requireReadable(path, await file.stat(), maxBytes)
    return await file.readFile()
  } finally {
    await file.close()
  }
}

function requireReadable(path: string, found: Stats, maxBytes: number): void {
  if (!found.isFile()) throw failure('ENOTFILE', `${path} is not a file.`)
  if (found.size > maxBytes) throw failure('EFBIG', `${path} is too large.`)
}

const silence = (path: string) => failure('ETIMEDOUT', `${path} can't be read. Its disk may be unavailable.`)
const failure = (code: string, message: string) => Object.assign(new Error(message), { code })
