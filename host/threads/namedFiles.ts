import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, isAbsolute, join } from 'node:path'
import type { PromptCapabilities } from '@agentclientprotocol/sdk/unstable'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import { readForeignFile } from '../files/readForeignFile.ts'
import { checkFolder } from '../files/silentFolders.ts'

/** The files that a message names, as found on the disk. */
export type NamedFiles = {
  /** Files that the text mentions as "@path". */
  typed: readonly string[]
  /** The attached pictures that the model can read, by path. */
  pictures: ReadonlyMap<string, { mimeType: string; data: string }>
}

/** The types of pictures that models accept. They reject a message that contains any other type. */
const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

const MODEL_IMAGE_TYPES = new Set(Object.values(IMAGE_TYPES))

/** No model accepts a larger picture. The agent gets its path instead. */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024
/**
 * How many words that begin with "@" are looked up on the disk. A large paste may contain thousands of them.
 */
const MAX_TYPED_PATHS = 100

type Named = { prompt: string; segments?: readonly PromptSegment[] }

/**
 * Finds the files that a message names. Files on an unreachable disk are left out,
 * so that the message can still be sent.
 */
export async function findNamedFiles(
  { prompt, segments = [] }: Named,
  cwd: string,
  { image }: PromptCapabilities = {},
): Promise<NamedFiles> {
  const attached = image ? segments.filter((segment) => segment.kind === 'attachment') : []
  const [typed, pictures] = await Promise.all([
    findTyped(segments.length ? segments : [{ kind: 'text', content: prompt }], cwd),
    Promise.all(
      attached.map(async (segment) => {
        const path = placeOf(segment.path, cwd)
        const mimeType = imageTypeOf(segment)
        const data = mimeType && MODEL_IMAGE_TYPES.has(mimeType) ? await readPicture(path) : undefined
        return mimeType && data !== undefined ? [[path, { mimeType, data }] as const] : []
      }),
    ),
  ])
  return { typed, pictures: new Map(pictures.flat()) }
}

export const placeOf = (name: string, cwd: string) =>
  name.startsWith('~/') ? join(homedir(), name.slice(2)) : isAbsolute(name) ? name : join(cwd, name)

export const imageTypeOf = ({ path, mimeType }: { path: string; mimeType?: string | undefined }) =>
  mimeType || IMAGE_TYPES[extname(path).toLowerCase()]

/**
 * Finds the existing files that the text mentions. The text itself isn't changed,
 * because most words after an "@" are code.
 */
async function findTyped(segments: readonly PromptSegment[], cwd: string): Promise<string[]> {
  const words = segments.flatMap((segment) =>
    segment.kind === 'text' && !segment.selection
      ? [...segment.content.matchAll(/(?<!\S)@([^\s@]+)/g)].map(([, word = '']) => word)
      : [],
  )
  const found = new Set<string>()
  for (const word of [...new Set(words)].slice(0, MAX_TYPED_PATHS)) {
    const bare = word.replace(/[.,;:!?)\]"'`]+$/, '')
    if (!/[^./\\~]/.test(bare)) continue
    for (const name of new Set([bare, bare.replace(/(?::\d+)+$/, '')])) {
      const path = placeOf(name, cwd)
      const answer = await checkFolder(path)
      // Stop at the first path that doesn't respond. The next one is likely on the same disk, and each
      // pending request blocks one of the few threads that Node has for file access.
      if (answer === 'silent') return [...found]
      if (answer === 'missing' || !(await isMeant(path))) continue
      found.add(path)
      break
    }
  }
  return [...found]
}

/**
 * Whether the path is a file, or a folder that is written with a slash at its end. "@test" above a
 * method doesn't mean the folder "test".
 */
async function isMeant(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined)
  return found !== undefined && (found.isFile() || (found.isDirectory() && /[/\\]$/.test(path)))
}

/** Returns undefined if the picture is missing or can't be read. The agent then gets only its path. */
async function readPicture(path: string): Promise<string | undefined> {
  if ((await checkFolder(path)) !== 'there') return undefined
  const picture = await readForeignFile(path, MAX_IMAGE_BYTES).catch(() => undefined)
  return picture?.toString('base64')
}
