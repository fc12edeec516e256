import { readForeignFile } from './readForeignFile.ts'
import type { Stats } from 'node:fs'
import { realpath, stat, utimes } from 'node:fs/promises'
import type { ProjectFile } from '../../renderer/contracts/records/projects/projectFile.ts'
import { HostError } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import { fileError } from './fileError.ts'
import { replaceContents } from './replaceContents.ts'
import { encodingOf, UTF_8 } from './textEncoding.ts'

/** Editors become slow with larger files. */
const MAX_TEXT_BYTES = 5 * 1024 * 1024
const BYTE_ORDER_MARK = '\uFEFF'

/**
 * Reads a file for the editor, or returns why it can't be edited. `path` is the client's name for the file.
 */
export async function readTextFile(place: string, path: string): Promise<ProjectFile> {
  const found = await stat(place).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return undefined
    throw fileError(error, path)
  })
  if (!found) return { path, status: 'missing', modifiedAtMs: 0 }
  const { mtimeMs: modifiedAtMs, size: sizeBytes } = found
  if (!found.isFile()) return { path, status: 'unsupported', modifiedAtMs }
  if (sizeBytes > MAX_TEXT_BYTES) return { path, status: 'too_large', modifiedAtMs, sizeBytes }

  const bytes = await readForeignFile(place).catch((error: unknown) => {
    throw fileError(error, path)
  })
  const text = encodingOf(bytes)?.decode(bytes)
  // Don't open binary files, because saving them as text would damage them.
  if (text === undefined) return { path, status: 'binary', modifiedAtMs, sizeBytes }
  const hasBom = text.startsWith(BYTE_ORDER_MARK)
  const content = hasBom ? text.slice(1) : text
  const lineEnding = /^[^\n]*\r\n/.test(content) ? 'crlf' : 'lf'
  return { path, status: 'ready', modifiedAtMs, content, lineEnding, hasBom }
}

type Save = { content: string; baseModifiedAtMs: number }

const inFileQueue = createKeyedQueue()

/** Saves a text file, unless it has changed since it was read. Links stay links. */
export async function writeTextFile(path: string, save: Save): Promise<{ modifiedAtMs: number }> {
  const place = await realpath(path).catch(() => path)
  return inFileQueue(place, () => checkAndWrite(place, save))
}

async function requireUnchanged(place: string, baseModifiedAtMs: number): Promise<Stats> {
  const found = await stat(place).catch(() => undefined)
  if (found?.mtimeMs === baseModifiedAtMs) return found
  throw new HostError(
    409,
    'file_changed',
    found
      ? 'The file changed on disk. Copy your changes, close the tab and open it again.'
      : 'The file was deleted. Copy your changes, close the tab and create it again.',
  )
}

async function checkAndWrite(place: string, { content, baseModifiedAtMs }: Save) {
  const found = await requireUnchanged(place, baseModifiedAtMs)
  const before = await readForeignFile(place).catch((error: unknown) => {
    throw fileError(error, place)
  })
  // Clients get the text without its byte order mark, so add the mark again.
  const isMarked = before.subarray(0, 3).toString('utf8') === BYTE_ORDER_MARK
  const marked = isMarked && !content.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + content : content
  const text = (encodingOf(before) ?? UTF_8).encode(marked)
  const mayReplace = () => requireUnchanged(place, baseModifiedAtMs)
  await replaceContents(place, text, mayReplace).catch((error: unknown) => {
    throw fileError(error, place)
  })
  // On disks with coarse timestamps, the file's modification time may be the same as before. Advance it, or
  // another save based on the old text would be accepted.
  if ((await stat(place)).mtimeMs === baseModifiedAtMs) {
    await utimes(place, found.atime, new Date(baseModifiedAtMs + 2000))
  }
  return { modifiedAtMs: (await stat(place)).mtimeMs }
}
