import { createHash, randomUUID } from 'node:crypto'
import { constants, createWriteStream, mkdirSync, writeFileSync } from 'node:fs'
import { mkdir, open, realpath, rename, rm, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { HostError } from '../http/hostError.ts'
import { tooLarge } from '../http/readBody.ts'
import { explainDiskFailure, unwritable } from '../store/diskFailure.ts'
import { isInside } from './projectPath.ts'

const MAX_NAME_BYTES = 200

/** Clients recognise files in `.quorvane/attachments` as what the user sent along. */
export const attachmentsFolder = (dataDir: string) => join(dataDir, '.quorvane', 'attachments')

/** Whoever may read the conversations may open what was sent along. Takes a real path. */
export async function isAttachment(dataDir: string, place: string): Promise<boolean> {
  const folder = await realpath(attachmentsFolder(dataDir)).catch(() => undefined)
  return folder !== undefined && isInside(folder, place)
}

/** Puts an uploaded file where the thread's agent can read it, and answers its path. */
export async function storeAttachment(
  dataDir: string,
  { threadId, name }: { threadId: string; name: string },
  bytes: AsyncIterable<Buffer>,
): Promise<string> {
  const folder = join(threadFolder(dataDir, threadId), randomUUID())
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error: unknown) => {
    // On a read-only disk, the folder around a new one is called missing.
    throw explainDiskFailure(error) ?? unwritable()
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

export type AttachmentPiece = {
  /** The same for all pieces of a file. */
  upload: string
  offset: number
  /** Of the whole file. */
  size: number
}

/**
 * Takes a file in pieces, which may come twice, break off on their way and go on after a restart of the host. Answers how
 * much of it is here, and its path once that is all.
 */
export async function storeAttachmentPiece(
  dataDir: string,
  { threadId, name }: { threadId: string; name: string },
  { upload, offset, size }: AttachmentPiece,
  bytes: AsyncIterable<Buffer>,
): Promise<{ received: number; path?: string }> {
  const folder = join(threadFolder(dataDir, threadId), upload)
  const path = join(folder, safeName(name))
  // The client may not have heard that it was all.
  if (await stat(path).catch(() => undefined)) return { received: size, path }
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error: unknown) => {
    throw explainDiskFailure(error) ?? unwritable()
  })
  const unfinished = `${path}.part`
  const file = await open(unfinished, constants.O_RDWR | constants.O_CREAT, 0o600)
  let received
  try {
    if (offset > (await file.stat()).size || offset > size) throw new HostError(409, 'upload_gap', GAP)
    let position = offset
    for await (const chunk of bytes) {
      if (position + chunk.length > size) throw tooLarge()
      await file.write(chunk, 0, chunk.length, position)
      position += chunk.length
    }
    received = (await file.stat()).size
  } finally {
    await file.close()
  }
  if (received < size) return { received }
  await rename(unfinished, path)
  return { received, path }
}

const GAP = 'A part of this file is missing. Send it again.'

/** For what the host itself gives an agent to read. */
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

/** How JSON texts name what lies in there. */
export const attachmentsMark = (dataDir: string) =>
  JSON.stringify(attachmentsFolder(dataDir) + sep).slice(1, -1)

/** The place of an attachment at the start of a path within the folder of all: each has a folder to itself. */
export function attachmentPlace(path: string): { named: string; folder: string } | undefined {
  const [named, owner, own] = /^([\da-f]{20})[/\\]+([\da-f-]{36})/.exec(path) ?? []
  return named && owner && own ? { named, folder: join(owner, own) } : undefined
}

/** Ids come from clients and may hold anything. */
export function threadFolder(dataDir: string, threadId: string): string {
  return join(attachmentsFolder(dataDir), createHash('sha256').update(threadId).digest('hex').slice(0, 20))
}

/** The last part only, without what some file systems refuse. */
function safeName(name: string): string {
  const last = name
    .split(/[/\\]/)
    .at(-1)!
    .replace(/[\0-\x1f<>:"|?*]/g, '_')
  if (/^\.{0,2}$/.test(last)) return 'attachment'
  // File systems count bytes, and the cut may fall into a character.
  return Buffer.from(last)
    .subarray(-MAX_NAME_BYTES)
    .toString('utf8')
    .replace(/^\uFFFD+/, '')
}
