import { createHash, randomUUID } from 'node:crypto'
import { constants, createWriteStream, mkdirSync, writeFileSync } from 'node:fs'
import { mkdir, open, realpath, rename, rm, stat } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import * as z from 'zod'
import { count } from '../../renderer/contracts/kit.ts'
import { HostError } from '../http/hostError.ts'
import { tooLarge } from '../http/readBody.ts'
import { explainDiskFailure, unwritableDiskError } from '../store/diskFailure.ts'
import { isInside } from './projectPath.ts'

const MAX_NAME_BYTES = 200

/** Clients recognise attachments by `.quorvane/attachments` in their path. */
export const attachmentsFolder = (dataDir: string) => join(dataDir, '.quorvane', 'attachments')

/**
 * Whether the path is an attachment, which everyone who may read conversations may open. Expects a
 * resolved path without links.
 */
export async function isAttachment(dataDir: string, place: string): Promise<boolean> {
  const folder = await realpath(attachmentsFolder(dataDir)).catch(() => undefined)
  return folder !== undefined && isInside(folder, place)
}

/** Stores an uploaded file where the thread's agent can read it, and returns its path. */
export async function storeAttachment(
  dataDir: string,
  { threadId, name }: { threadId: string; name: string },
  bytes: AsyncIterable<Buffer>,
): Promise<string> {
  const folder = join(threadFolder(dataDir, threadId), randomUUID())
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error: unknown) => {
    // On a read-only disk, creating nested folders fails with ENOENT, which doesn't show the cause. So report
    // every unexplained error as an unwritable disk.
    throw explainDiskFailure(error) ?? unwritableDiskError()
  })
  const path = join(folder, safeName(name))
  try {
    await pipeline(bytes, createWriteStream(path, { flags: 'wx' }))
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
  return path
}

export const PieceSchema = z.object({
  /** An id shared by all pieces of one file. */
  upload: z.uuid(),
  offset: z.coerce.number().pipe(count),
  /** The size of the whole file. */
  size: z.coerce.number().pipe(count.max(512 * 1024 * 1024)),
})
export type AttachmentPiece = z.infer<typeof PieceSchema>

/** The path of a file that was uploaded in pieces. */
export const uploadedFile = (
  dataDir: string,
  { threadId, name }: { threadId: string; name: string },
  upload: string,
): string => join(threadFolder(dataDir, threadId), upload, safeName(name))

/**
 * Stores one piece of an upload. Clients may repeat pieces, and can resume after a broken connection or a
 * restart of the host. Returns the number of bytes received so far, and the path once the file is complete.
 */
export async function storeAttachmentPiece(
  dataDir: string,
  file: { threadId: string; name: string },
  { upload, offset, size }: AttachmentPiece,
  bytes: AsyncIterable<Buffer>,
): Promise<{ received: number; path?: string }> {
  const path = uploadedFile(dataDir, file, upload)
  // The file is complete already, but the client may have missed the answer that said so. Repeat it.
  if (await stat(path).catch(() => undefined)) return { received: size, path }
  await mkdir(dirname(path), { recursive: true, mode: 0o700 }).catch((error: unknown) => {
    throw explainDiskFailure(error) ?? unwritableDiskError()
  })
  const unfinished = `${path}.part`
  const part = await open(unfinished, constants.O_RDWR | constants.O_CREAT, 0o600)
  let received
  try {
    if (offset > (await part.stat()).size || offset > size) throw new HostError(409, 'upload_gap', GAP)
    let position = offset
    for await (const chunk of bytes) {
      if (position + chunk.length > size) throw tooLarge()
      await part.write(chunk, 0, chunk.length, position)
      position += chunk.length
    }
    received = (await part.stat()).size
  } finally {
    await part.close()
  }
  if (received < size) return { received }
  await rename(unfinished, path)
  return { received, path }
}

const GAP = 'A part of this file is missing. Send it again.'

/** Stores a file that the host itself passes to an agent. */
export function storeOwnFile(
  dataDir: string,
  threadId: string,
  name: string,
  content: string | Uint8Array,
): string {
  const folder = join(threadFolder(dataDir, threadId), randomUUID())
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, name)
  writeFileSync(path, content)
  return path
}

/** The attachments folder as it appears within JSON strings, for text searches. */
export const attachmentsMark = (dataDir: string) =>
  JSON.stringify(attachmentsFolder(dataDir) + sep).slice(1, -1)

/** Parses the start of a path relative to the attachments folder. Each attachment has a folder of its own. */
export function attachmentPlace(path: string): { named: string; folder: string } | undefined {
  const [named, owner, own] = /^([\da-f]{20})[/\\]+([\da-f-]{36})/.exec(path) ?? []
  return named && owner && own ? { named, folder: join(owner, own) } : undefined
}

/** Hashes the thread's id, since ids come from clients and could contain any characters. */
export function threadFolder(dataDir: string, threadId: string): string {
  return join(attachmentsFolder(dataDir), createHash('sha256').update(threadId).digest('hex').slice(0, 20))
}

/** Returns the last part of the path, without characters that some file systems reject. */
function safeName(name: string): string {
  const last = name
    .split(/[/\\]/)
    .at(-1)!
    .replace(/[\0-\x1f<>:"|?*]/g, '_')
  if (/^\.{0,2}$/.test(last)) return 'attachment'
  // File systems limit the bytes of a name, not its letters. Keep the end, which contains the extension, and
  // drop a character that was cut in half.
  return Buffer.from(last)
    .subarray(-MAX_NAME_BYTES)
    .toString('utf8')
    .replace(/^\uFFFD+/, '')
}
