import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import * as tar from 'tar'
import * as z from 'zod'
import { ThreadConfigSchema } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { ThreadInputSchema } from '../../renderer/contracts/records/threads/threadInput.ts'
import { HostError } from '../http/hostError.ts'
import { NESTED_BUNDLE } from './nestedRepositories.ts'

const commitId = z.string().regex(/^[\da-f]{40,64}$/)

const MessageSchema = ThreadInputSchema.omit({ threadId: true, config: true })

const ManifestSchema = z.object({
  version: z.literal(1),
  source: z.object({ hostId: z.string().min(1), hostLabel: z.string(), threadId: z.string().min(1) }),
  thread: z.object({
    title: z.string(),
    agentKind: z.string().min(1),
    config: ThreadConfigSchema,
    starred: z.boolean(),
    /** Whether the host must not add anything from this thread to the agents' memory. */
    isLeftOutOfMemory: z.boolean().default(false),
  }),
  /**
   * The folder with the thread's attachments on the source host. The destination replaces this path in the
   * conversation with that of its own folder.
   */
  attachmentsFolder: z.string().min(1),
  /** How long each turn has waited for the user. */
  waitedMs: z.array(z.int().nonnegative()).default([]),
  /** Whether the user has stopped each turn. */
  wereStopped: z.array(z.boolean()).default([]),
  /** Messages that still wait to be sent to the agent. */
  waiting: z.array(MessageSchema).default([]),
  /**
   * Undelivered messages, with the ids of their items in the conversation. The key keeps this name because
   * older hosts expect it.
   */
  unheard: z.array(z.object({ itemId: z.string().min(1), input: MessageSchema })).default([]),
  git: z
    .object({
      head: commitId,
      work: commitId,
      branch: z.string().min(1).optional(),
      basisCount: z.int().nonnegative(),
      nested: z
        .array(
          z.object({
            path: z.string().min(1),
            bundle: z.string().regex(NESTED_BUNDLE),
            head: commitId.optional(),
            branch: z.string().min(1).optional(),
            work: commitId,
          }),
        )
        .default([]),
    })
    .optional(),
})
export type Manifest = z.infer<typeof ManifestSchema>

const MANIFEST = 'manifest.json'
export const HISTORY = 'history.ndjson'
export const BUNDLE = 'work.bundle'
export const ATTACHMENTS = 'attachments'

/** Packs a folder that contains the history, together with the manifest and the attachments. */
export async function packFolder(
  folder: string,
  manifest: Manifest,
  attachments: Iterable<string>,
  file: string,
) {
  await writeFile(join(folder, MANIFEST), JSON.stringify(manifest))
  const target = join(folder, ATTACHMENTS)
  await mkdir(target)
  for (const from of attachments)
    if (existsSync(from)) await cp(from, join(target, basename(from)), { recursive: true })
  const bundles = manifest.git ? [BUNDLE, ...manifest.git.nested.map(({ bundle }) => bundle)] : []
  const entries = [MANIFEST, HISTORY, ATTACHMENTS, ...bundles]
  await tar.create({ file, cwd: folder, portable: true, follow: false }, entries)
}

/**
 * Unpacks a package. If it contains names or file types that we never pack, throws without unpacking
 * anything.
 */
export async function unpackFolder(file: string, folder: string): Promise<Manifest> {
  const invalid = (cause?: unknown) =>
    new HostError(422, 'thread_transfer_invalid_package', 'The package of the thread is damaged.', { cause })
  try {
    const foreign: string[] = []
    const onReadEntry = ({ path, type }: tar.ReadEntry) => {
      if (!isKnownEntry(path, type)) foreign.push(path)
    }
    await tar.list({ file, strict: true, onReadEntry })
    if (foreign.length > 0) throw invalid()
    await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await tar.extract({ file, cwd: folder, strict: true, preserveOwner: false })
    return ManifestSchema.parse(JSON.parse(await readFile(join(folder, MANIFEST), 'utf8')))
  } catch (error) {
    throw error instanceof HostError || isDiskFull(error) ? error : invalid(error)
  }
}

function isKnownEntry(path: string, type: string): boolean {
  if (type === 'Directory') return /^attachments\/([^/\\]+\/)?$/.test(path) && !path.includes('..')
  if (type !== 'File') return false
  const isAttachment = /^attachments\/[\da-f-]+\/[^/\\]+$/.test(path) && !/\/\.{1,2}$/.test(path)
  return isAttachment || [MANIFEST, HISTORY, BUNDLE].includes(path) || NESTED_BUNDLE.test(path)
}

const isDiskFull = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOSPC'

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
