import { readForeignFile } from '../files/readForeignFile.ts'
import { realpath } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { fileError } from '../files/fileError.ts'
import { expandHomeBelowRoot } from '../files/hostPath.ts'
import { mediaType } from '../files/mediaTypes.ts'
import { HostError } from '../http/hostError.ts'

/*
 * Reads files of this machine for the windows of the desktop app, which identify them by `quorvane-local:`
 * URLs.
 */

const MAX_BYTES = 100 * 1024 * 1024

/** Reads a file that the user has chosen as an attachment. */
export async function readLocalFile(url: string): Promise<Uint8Array> {
  return readPlainFile(await findFile(url))
}

/** Reads an image. Other files are refused, because the address may come from an agent's text. */
export async function readLocalImage(url: string): Promise<Uint8Array> {
  const path = await findFile(url)
  if (mediaType(path)?.startsWith('image/')) return readPlainFile(path)
  throw new HostError(415, 'unsupported_media_type', 'This file is not an image.')
}

async function findFile(url: string): Promise<string> {
  const fileUrl = url.replace(/^quorvane-local:\/\/local\//, 'file:///')
  // Refuse addresses that name another machine, because Windows would try to log in there as the user.
  if (!/^file:\/\/\/(?![\\/])/.test(fileUrl)) {
    throw new HostError(400, 'invalid_path', 'This is not the address of a file on this machine.')
  }
  const path = expandHomeBelowRoot(fileURLToPath(fileUrl))
  return realpath(path).catch((error: unknown) => Promise.reject(fileError(error, path)))
}

const readPlainFile = (path: string): Promise<Uint8Array> =>
  readForeignFile(path, MAX_BYTES).catch((error: unknown) => {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOTFILE') throw new HostError(422, 'invalid_path', `${path} is not a file.`)
    if (code === 'EFBIG') throw new HostError(413, 'file_too_large', `${path} is larger than 100 MB.`)
    throw fileError(error, path)
  })
