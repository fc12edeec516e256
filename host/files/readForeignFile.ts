import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import { open } from 'node:fs/promises'

/** More than any settings hold. Who reads other things names a limit. */
const MAX_BYTES = 16 * 1024 * 1024
/** As for folders: a disk that sleeps takes some seconds to wake. */
const PATIENCE_MS = 15_000

/** Without `O_NONBLOCK`, opening a named pipe waits for somebody who writes, and holds a thread until then. */
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Files whose disk doesn't answer. Each holds one of the few threads for files, so nobody begins another read of it. */
const silent = new Set<string>()

/**
 * Reads a file that a project, an agent or another program wrote. It may be a pipe, a device without an end, larger than the
 * memory, or on a disk that is out of reach: this then fails with the code `ENOTFILE`, `EFBIG` or `ETIMEDOUT`.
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

/** Whether the file is there, but none that the host reads. Others, such as git, may still follow what it says. */
export const isUnsafeFile = (error: unknown): boolean =>
  ['ENOTFILE', 'EFBIG', 'ETIMEDOUT'].includes((error as NodeJS.ErrnoException).code ?? '')

export const readForeignText = async (path: string, maxBytes?: number): Promise<string> =>
  (await readForeignFile(path, maxBytes)).toString('utf8')

/** For code that can't wait. The disk must be known to answer: see `silentFolders.ts`. */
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

const silence = (path: string) =>
  failure('ETIMEDOUT', `${path} can't be read. The disk on which it lies may be out of reach.`)
const failure = (code: string, message: string) => Object.assign(new Error(message), { code })
