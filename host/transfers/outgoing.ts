import { createHash } from 'node:crypto'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { basename, join } from 'node:path'
import * as z from 'zod'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { transferDestinationConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { isThreadAtRest } from '../../renderer/contracts/records/threads/threadStatus.ts'
import {
  attachmentPlace,
  attachmentsFolder as attachmentsFolderOf,
  attachmentsMark,
  threadFolder,
} from '../files/attachments.ts'
import { checkFolder } from '../files/silentFolders.ts'
import { findRepository } from '../git/repository.ts'
import { writeHistoryFile } from '../history/portableHistory.ts'
import { hostId } from '../http/discoveryRoute.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { isThreadLeftOut } from '../memory/learningState.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { createUndeliveredMessages } from '../threads/undeliveredMessages.ts'
import { packNestedRepositories } from './nestedRepositories.ts'
import { BUNDLE, HISTORY, packFolder, sha256Of } from './transferPackage.ts'
import { describeWork, packWork } from './workBundle.ts'

/**
 * How long the host keeps the package of a thread that is being moved. The client may disconnect before the
 * move is finished.
 */
export const KEPT_FOR_MS = 60 * 60_000
const MAX_READ_BYTES = 8 * 1024 * 1024

type Blocker = 'busy' | 'not_chat' | 'no_history' | 'unsupported_location'

const REFUSALS: Record<Blocker, string> = {
  busy: 'The agent is still working in this thread.',
  not_chat: 'Only chats can be moved.',
  no_history: 'Nothing has happened in this thread yet.',
  unsupported_location: "The thread's folder no longer exists.",
}

/** Sends threads to another host. The thread here doesn't change, whatever the outcome. */
export function createOutgoing({ host, histories, feed, followUps }: ThreadParts, root: string) {
  const packages = new Map<string, { threadId: string; touchedAt: number }>()
  const fileOf = (transferId: string) => join(root, `${folderName(transferId)}.tar`)

  function requireThread(threadId: string): Thread {
    const thread = host.catalog.thread(threadId)
    if (!thread) throw notFound('This thread no longer exists.')
    return thread
  }

  function folderOf(thread: Thread): string {
    const project = host.catalog.project(thread.projectId)
    return thread.worktreePath ?? (project ? locationHostPath(project.location) : '')
  }

  async function blockerOf(thread: Thread): Promise<Blocker | undefined> {
    if (thread.presentationMode !== 'gui') return 'not_chat'
    if (!isThreadAtRest(thread)) return 'busy'
    if (histories.items.newest(thread.id) === undefined) return 'no_history'
    return (await checkFolder(folderOf(thread))) === 'there' ? undefined : 'unsupported_location'
  }

  async function forget(transferId: string): Promise<void> {
    packages.delete(transferId)
    await rm(fileOf(transferId), { force: true })
  }

  async function forgetEarlier(threadId: string): Promise<void> {
    for (const [id, known] of packages) if (known.threadId === threadId) await forget(id)
  }

  /**
   * Deletes the package of a thread if no client has fetched it for some time, because a client that has
   * disconnected doesn't release it.
   */
  function forgetUnused(transferId: string, after = KEPT_FOR_MS): void {
    const look = () => {
      const known = packages.get(transferId)
      if (!known) return
      const rest = known.touchedAt + KEPT_FOR_MS - Date.now()
      if (rest > 0) forgetUnused(transferId, rest)
      else forget(transferId).catch((error: unknown) => host.log('transfers', String(error)))
    }
    setTimeout(look, after).unref()
  }

  return {
    /**
     * Deletes the packages of threads from before the host's restart, because no client can fetch them any
     * more.
     */
    recover: () => rm(root, { recursive: true, force: true }),

    async describe(threadId: string) {
      const thread = requireThread(threadId)
      const blocker = await blockerOf(thread)
      const git = blocker === 'unsupported_location' ? undefined : await describeWork(folderOf(thread))
      const newestItemId = histories.items.newest(threadId)
      return { kind: 'describe', source: { newestItemId, ...(blocker && { blocker }), ...(git && { git }) } }
    },

    async export({ transferId, threadId, haves }: { transferId: string; threadId: string; haves?: unknown }) {
      const thread = requireThread(threadId)
      const blocker = await blockerOf(thread)
      if (blocker) throw new HostError(409, `thread_transfer_${blocker}`, REFUSALS[blocker])
      await forgetEarlier(threadId)
      feed.flush()
      const newestItemId = histories.items.newest(threadId)

      const file = fileOf(transferId)
      const folder = `${file}.parts`
      await rm(folder, { recursive: true, force: true })
      await mkdir(folder, { recursive: true, mode: 0o700 })
      try {
        const attachmentsFolder = threadFolder(host.dataDir, threadId)
        const attachments = new Set<string>()
        const gather = attachmentGatherer(host.dataDir, attachmentsFolder, attachments)
        const turnDetails = await writeHistoryFile(host.store, threadId, join(folder, HISTORY), gather)
        const messages = {
          waiting: followUps.queue(threadId)?.items ?? [],
          unheard: createUndeliveredMessages(histories).all(threadId),
        }
        const work = await packGit(folderOf(thread), transferId, haves, folder)
        const { title, agentKind, config, starred } = thread
        const manifest = {
          version: 1 as const,
          source: { hostId: hostId(host), hostLabel: hostname(), threadId },
          thread: {
            title,
            agentKind,
            config: transferDestinationConfig(config),
            starred,
            isLeftOutOfMemory: isThreadLeftOut(host.store, threadId),
          },
          attachmentsFolder,
          ...turnDetails,
          ...JSON.parse(gather(JSON.stringify(messages))),
          ...(work && { git: work }),
        }
        await packFolder(folder, manifest, attachments, file)
        packages.set(transferId, { threadId, touchedAt: Date.now() })
        forgetUnused(transferId)
        const { size: byteLength } = await stat(file)
        const summary = { newestItemId, ...(work && { git: { basisCount: work.basisCount } }) }
        return { kind: 'export', byteLength, sha256: await sha256Of(file), summary }
      } finally {
        await rm(folder, { recursive: true, force: true })
      }
    },

    async read({ transferId, offset, length }: { transferId: string; offset: number; length: number }) {
      const known = packages.get(transferId)
      if (!known)
        throw new HostError(410, 'thread_transfer_expired', 'This transfer is no longer in progress.')
      known.touchedAt = Date.now()
      const file = await open(fileOf(transferId))
      try {
        const piece = Buffer.alloc(Math.min(length, MAX_READ_BYTES))
        const { bytesRead } = await file.read(piece, 0, piece.length, offset)
        return { kind: 'read', offset, data: piece.toString('base64', 0, bytesRead) }
      } finally {
        await file.close()
      }
    },

    async release(transferId: string) {
      await forget(transferId)
      return { kind: 'release' }
    },
  }
}

/**
 * Returns a function that changes the paths of all attachments in a text to the thread's own folder, and adds
 * the original folders to `found`. A forked thread also uses attachments from the folders of its source.
 */
function attachmentGatherer(dataDir: string, ownFolder: string, found: Set<string>) {
  const start = attachmentsMark(dataDir)
  const takeAlong = (mention: string) => {
    const place = attachmentPlace(mention)
    if (!place) return start + mention
    found.add(join(attachmentsFolderOf(dataDir), place.folder))
    const moved = join(ownFolder, basename(place.folder))
    return JSON.stringify(moved).slice(1, -1) + mention.slice(place.named.length)
  }
  return (text: string) => {
    const [beginning = '', ...mentions] = text.split(start)
    return beginning + mentions.map(takeAlong).join('')
  }
}

/**
 * Packs the whole repository, even if the project is only a folder inside it, because the agent may have
 * changed files outside the project.
 */
async function packGit(folder: string, transferId: string, haves: unknown, to: string) {
  const repository = await findRepository(folder)
  if (!repository) return undefined
  const { root } = repository
  const known = z.array(z.string()).catch([]).parse(haves)
  const ref = transferRef(transferId)
  const work = await packWork(root, { haves: known, ref, file: join(to, BUNDLE) })
  return { ...work, nested: await packNestedRepositories(root, { ref, to }) }
}

/** Ids come from clients and may contain anything, so use their hash. */
export const folderName = (transferId: string) =>
  createHash('sha256').update(transferId).digest('hex').slice(0, 32)

export const transferRef = (transferId: string) => `refs/quorvane/transfers/${folderName(transferId)}`
