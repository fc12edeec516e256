import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, isAbsolute, join } from 'node:path'
import type { PromptCapabilities } from '@agentclientprotocol/sdk/unstable'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import { readForeignFile } from '../files/readForeignFile.ts'
import { lookAt } from '../files/silentFolders.ts'

/** What the disk tells of the files that a message names. */
export type NamedFiles = {
  /** Those that a typed "@path" means. */
  typed: readonly string[]
  /** The attached pictures that the model can read, by path. */
  pictures: ReadonlyMap<string, { mimeType: string; data: string }>
}

/** Models refuse a message with a picture of any other kind. */
const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

const MODEL_IMAGE_TYPES = new Set(Object.values(IMAGE_TYPES))

/** No model takes a larger one; the agent is told where it lies. */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024
/** A large paste may hold thousands of words like these, and each costs a look at the disk. */
const MAX_TYPED_PATHS = 100

type Named = { prompt: string; segments?: readonly PromptSegment[] }

/** Any of them may lie on a disk that is out of reach. Its message still counts, and goes without them. */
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

/** The text itself stays as it is written: most words after an "@" are code, and only the disk can tell. */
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
      const answer = await lookAt(path)
      // The next would ask the same disk, and each open question holds a thread.
      if (answer === 'silent') return [...found]
      if (answer === 'missing' || !(await isMeant(path))) continue
      found.add(path)
      break
    }
  }
  return [...found]
}

/** A folder only counts when it is written as one: "@test" above a method is no mention of the folder "test". */
async function isMeant(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined)
  return found !== undefined && (found.isFile() || (found.isDirectory() && /[/\\]$/.test(path)))
}

/** A picture that is gone by now, or that can't be read, is for the agent to miss. */
async function readPicture(path: string): Promise<string | undefined> {
  if ((await lookAt(path)) !== 'there') return undefined
  const picture = await readForeignFile(path, MAX_IMAGE_BYTES).catch(() => undefined)
  return picture?.toString('base64')
}
