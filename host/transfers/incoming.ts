/*
 * Takes in a thread that another host sends as one package and files it here with its history,
 * attachments, waiting messages and, for git work, a worktree. `plan` reports whether a project
 * can take the thread, `receive` collects the package in a folder per transfer, and `commit`
 * checks, unpacks and saves it. Files and worktree come first and the database last, in one
 * transaction, so the saved thread marks success. Until then, `clear` can undo everything with the
 * help of plan.json, after a failure, an abort, an expiry or a restart. `recover` clears every
 * transfer folder, so it must run before new transfers begin.
 */
import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { cp, mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { basename, join } from 'node:path'
import * as z from 'zod'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadTransferStep } from '../../renderer/contracts/records/threads/threadTransfer.ts'
import { threadFolder } from '../files/attachments.ts'
import { checkFolder } from '../files/silentFolders.ts'
import { findRepository } from '../git/repository.ts'
import { readHistoryFile } from '../history/portableHistory.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { noteThreadLearning } from '../memory/learningState.ts'
import { newThread } from '../threads/newThread.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { createUndeliveredMessages } from '../threads/undeliveredMessages.ts'
import { folderName, KEPT_FOR_MS, transferRef } from './outgoing.ts'
import { unpackNestedRepositories } from './nestedRepositories.ts'
import { ATTACHMENTS, BUNDLE, HISTORY, type Manifest, sha256Of, unpackFolder } from './transferPackage.ts'
import {
  dropCheckout,
  unusedBranchName,
  listHaves,
  type NewCheckout,
  repositoryIdentities,
  unpackWork,
} from './workBundle.ts'

type Commit = Extract<ThreadTransferStep, { kind: 'commit' }>
/**
 * `offset` is where this piece begins in the package. `total` and `sha256` describe the whole
 * package, not the piece, and are the same for each piece of a transfer.
 */
type Piece = { offset: number; total: number; sha256: string }

/**
 * Describes what the host will create for a transferred thread: a folder for its attachments, found by
 * `threadId`, and a worktree (`checkout`) of the repository in `folder`. If the transfer fails, the host uses
 * this to find and remove them.
 */
const PlanSchema = z.object({
  threadId: z.string(),
  folder: z.string().optional(),
  checkout: z.object({ threadId: z.string(), branch: z.string(), ownerToken: z.string() }).optional(),
})
type Plan = z.infer<typeof PlanSchema>

/** Receives threads from another host. A thread is created completely or not at all. */
export function createIncoming({ host, histories, followUps }: ThreadParts, root: string) {
  // Commits in progress by transfer id. A repeated request joins the running one, and neither an
  // expiry nor an abort removes files that it still needs.
  const committing = new Map<string, Promise<object>>()
  const expiries = new Map<string, NodeJS.Timeout>()
  const placeOf = (transferId: string) => join(root, folderName(transferId))

  /**
   * Removes an incomplete transfer after some time, because a client that has disconnected doesn't cancel it.
   */
  function keepForNow(transferId: string): void {
    // Each piece starts the time anew, so a slow upload doesn't expire as long as pieces keep
    // coming.
    clearTimeout(expiries.get(transferId))
    const expire = () => {
      expiries.delete(transferId)
      // A running commit clears its folder itself when it ends.
      if (committing.has(transferId)) return
      clear(placeOf(transferId)).catch((error: unknown) => host.log('transfers', String(error)))
    }
    // `unref` lets the process exit with timers pending. `recover` then removes what they would
    // have removed.
    expiries.set(transferId, setTimeout(expire, KEPT_FOR_MS).unref())
  }

  /**
   * Removes what an incomplete transfer has created. If the thread was already saved, the transfer has
   * succeeded, so this only removes the uploaded package.
   */
  async function clear(place: string): Promise<void> {
    // The plan lies inside `place`, so it is read first and `place` is removed last. If a step in
    // between fails, the plan is still there for the next attempt.
    const plan = await readPlan(place)
    if (plan && !host.catalog.thread(plan.threadId)) {
      if (plan.folder && plan.checkout) await dropCheckout(plan.folder, plan.checkout)
      await rm(threadFolder(host.dataDir, plan.threadId), { recursive: true, force: true })
    }
    await rm(place, { recursive: true, force: true })
  }

  // Does the work of `commit`. The checks go from cheap to costly: the project and the thread id,
  // then the size of the package, then its hash. Nothing is created outside `place` before the
  // plan is written, so an error up to then needs no more than the removal of `place`.
  async function unpack(command: Commit, place: string): Promise<object> {
    const { transferId, threadId, projectId, byteLength, sha256 } = command
    const project = host.catalog.project(projectId)
    if (!project) throw notFound('This project no longer exists.')
    if (host.catalog.thread(threadId)) {
      throw new HostError(409, 'thread_exists', 'Another thread already has this ID.')
    }
    const file = join(place, 'package')
    // A missing package means that the transfer has expired, was aborted or has failed before, as
    // each of these removes the folder.
    const size = await stat(file).then(
      (found) => found.size,
      () => undefined,
    )
    if (size === undefined) {
      throw new HostError(410, 'thread_transfer_expired', 'This transfer is no longer in progress.')
    }
    if (size !== byteLength) {
      throw new HostError(409, 'thread_transfer_incomplete', 'The package of the thread is incomplete.')
    }
    if ((await sha256Of(file)) !== sha256) {
      throw new HostError(422, 'thread_transfer_mismatch', 'The package of the thread arrived damaged.')
    }
    const parts = join(place, 'parts')
    const manifest = await unpackFolder(file, parts)
    const attachments = threadFolder(host.dataDir, threadId)
    // Messages and history refer to attachments by their path on the source host, so each such
    // path has to point to this thread's folder here.
    const rename = renamePath(manifest.attachmentsFolder, attachments)
    const history = await readHistoryFile(join(parts, HISTORY), {
      ...manifest,
      rewrite: rename,
    })
    const messages = JSON.stringify({ waiting: manifest.waiting, unheard: manifest.unheard })
    const { waiting, unheard } = JSON.parse(rename(messages)) as Pick<Manifest, 'waiting' | 'unheard'>
    const folder = locationHostPath(project.location)
    const checkout = manifest.git && (await planCheckout(folder, threadId, manifest.git.branch))
    // Must come before `unpackWork` and `cp`. If the host stops after them, this file is the only
    // trace of the worktree and the attachments to remove.
    await writeFile(join(place, 'plan.json'), JSON.stringify({ threadId, folder, checkout } satisfies Plan))

    const worktreePath =
      manifest.git &&
      checkout &&
      (await unpackWork(folder, {
        file: join(parts, BUNDLE),
        ref: transferRef(transferId),
        packed: { branch: undefined, ...manifest.git },
        checkout,
      }))
    if (manifest.git && worktreePath) {
      const ref = transferRef(transferId)
      await unpackNestedRepositories(worktreePath, manifest.git.nested, { ref, from: parts })
    }
    await cp(join(parts, ATTACHMENTS), attachments, { recursive: true })

    // A thread without git work gets neither path nor branch.
    const filed = checkout && worktreePath ? { worktreePath, worktreeBranch: checkout.branch } : {}
    const thread = movedThread(command, manifest, filed, history.lastItemId)
    // Thread, history and messages are saved together or not at all. If this throws, the catalog
    // doesn't have the thread, and `clear` removes the worktree and the attachments too.
    host.store.transaction(() => {
      host.catalog.saveThread(thread)
      history.insert(host.store, threadId)
      histories.states.touch(threadId)
      // On this host, the agents' memory only learns from messages after the move. The source host still has
      // the thread, and learns from the earlier messages itself.
      noteThreadLearning(host.store, threadId, {
        isLeftOut: manifest.thread.isLeftOutOfMemory,
        readUntil: histories.turns.page(threadId, 1).turns[0]?.endedAt,
      })
      const { config } = thread
      // The messages were written for the agent on the source host. They take the settings of the
      // moved thread, which may have another agent and model.
      const unsent = unheard.map(({ itemId, input }) => ({ itemId, input: { ...input, config } }))
      histories.apply(threadId, createUndeliveredMessages(histories).adopt(threadId, unsent))
      for (const input of waiting) followUps.add({ ...input, threadId, config })
      // Pause the messages that are still waiting. The user decides whether to send them after the move.
      if (waiting.length > 0) followUps.pause(threadId)
      // Published only after the commit, so that no listener looks for a thread that isn't saved
      // yet or gets rolled back.
      host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed' }))
    })
    return answer(thread)
  }

  return {
    // Answers with no project if it is unknown or its folder can't be reached, and with a project
    // without `git` if the folder isn't a repository. One identity in common is enough for
    // `sameRepository`.
    async plan(projectId: string, identities: readonly unknown[]) {
      const project = host.catalog.project(projectId)
      const folder = project && locationHostPath(project.location)
      if (!folder || (await checkFolder(folder)) !== 'there') return { kind: 'plan', projects: [] }
      if (!(await findRepository(folder))) return { kind: 'plan', projects: [{ projectId }], haves: [] }
      const [own, haves] = await Promise.all([repositoryIdentities(folder), listHaves(folder)])
      const git = { sameRepository: own.some((identity) => identities.includes(identity)) }
      return { kind: 'plan', projects: [{ projectId, git }], haves }
    },

    /** Idempotent: if the client got no answer, it sends the same piece of the package again. */
    async receive(transferId: string, { offset, total, sha256 }: Piece, bytes: AsyncIterable<Buffer>) {
      keepForNow(transferId)
      const place = placeOf(transferId)
      await mkdir(place, { recursive: true, mode: 0o700 })
      const about = join(place, 'about.json')
      // Both texts are built with the keys in the same order, so comparing them as strings is
      // enough to notice a piece of another package under the same transfer id.
      const expected = JSON.stringify({ total, sha256 })
      const known = await readFile(about, 'utf8').catch(() => undefined)
      if (known === undefined) await writeFile(about, expected)
      else if (known !== expected) {
        throw new HostError(409, 'thread_transfer_mismatch', 'This piece belongs to another package.')
      }
      // Read completely before the package is opened, so a connection that breaks off halfway
      // leaves the package as it was.
      const piece = await readPiece(bytes)
      // Opened without truncating, because the earlier pieces have to stay.
      const file = await open(join(place, 'package'), constants.O_RDWR | constants.O_CREAT, 0o600)
      try {
        const { size } = await file.stat()
        // With 100 bytes present, a piece may begin at 100, or earlier if it is repeated, but not
        // at 160, which would leave a gap.
        if (offset > size || offset + piece.length > total) {
          throw new HostError(409, 'thread_transfer_out_of_order', 'A piece of the package is missing.')
        }
        await file.write(piece, 0, piece.length, offset)
        // The package ends where the piece just written ends. Sending 100 to 150 twice gives 150
        // both times. Repeating an older piece drops what followed it, so the client goes on from
        // `received`.
        await file.truncate(offset + piece.length)
        return { received: offset + piece.length }
      } finally {
        await file.close()
      }
    },

    async commit(command: Commit): Promise<object> {
      const { transferId, threadId } = command
      const made = host.catalog.thread(threadId)
      // The first commit has removed the package, so a client that missed the answer gets it from
      // the saved thread. Another transfer with the same thread id goes on to `unpack` and is
      // refused there.
      if (made && transferIdOf(made) === transferId) return answer(made)
      const place = placeOf(transferId)
      // There is no `await` between looking up and storing the promise, so two requests can't both
      // begin to unpack. The folder is cleared after a failure too, and the client then has to
      // upload the package again.
      const running =
        committing.get(transferId) ??
        unpack(command, place).finally(async () => {
          // Don't fail: what can't be removed now is removed at the next start.
          await clear(place).catch((error: unknown) => host.log('transfers', String(error)))
          committing.delete(transferId)
        })
      committing.set(transferId, running)
      return running
    },

    async abort(transferId: string) {
      // Waits for a running commit, whatever its result. If it succeeded, the thread stays, since
      // `clear` doesn't undo a saved thread.
      await committing.get(transferId)?.catch(() => undefined)
      await clear(placeOf(transferId))
      return { kind: 'abort' }
    },

    /** Removes the transfers that the host hadn't completed when it stopped. */
    async recover(): Promise<void> {
      const names = await readdir(root).catch(() => [])
      for (const name of names) await clear(join(root, name))
    },
  }
}

/**
 * Only chooses names and creates nothing, so that its result can be written to the plan first. A
 * thread without a branch name gets one such as 'moved-1b9d6bcd', from the first 8 characters of
 * the token.
 */
async function planCheckout(
  folder: string,
  threadId: string,
  branch: string | undefined,
): Promise<NewCheckout> {
  if (!(await findRepository(folder))) {
    throw new HostError(
      409,
      'thread_transfer_target_not_git',
      `${basename(folder)} isn't a git repository here.`,
    )
  }
  const ownerToken = randomUUID()
  const free = await unusedBranchName(folder, branch ?? `moved-${ownerToken.slice(0, 8)}`)
  return { threadId, branch: free, ownerToken }
}

function movedThread(
  { transferId, threadId, projectId, agent }: Commit,
  { thread, source, git }: Manifest,
  filed: { worktreePath?: string; worktreeBranch?: string },
  throughItemId: string | undefined,
): Thread {
  // The client may choose another agent for the move. Otherwise the thread keeps the one it had.
  const agentKind = agent?.kind ?? thread.agentKind
  const config = agent?.config ?? thread.config
  // True if the branch had a name that was already taken here. Without a branch name at the
  // source, nothing counts as renamed.
  const branchRenamed = git?.branch !== undefined && git.branch !== filed.worktreeBranch
  return {
    ...newThread({ id: threadId, projectId, title: thread.title, agentKind, config }, filed),
    starred: thread.starred,
    isTitleChosen: true,
    forkedFrom: {
      threadId: source.threadId,
      title: thread.title,
      ...(throughItemId && { throughItemId }),
      transfer: {
        transferId,
        sourceHostId: source.hostId,
        sourceHostLabel: source.hostLabel,
        targetHostLabel: hostname(),
        ...(agentKind !== thread.agentKind && { fromAgentKind: thread.agentKind }),
        ...(branchRenamed && { branchRenamed }),
      },
    },
  }
}

/**
 * Undefined for a thread that didn't come from a transfer, so `commit` never takes such a thread
 * for the result of one.
 */
const transferOf = ({ forkedFrom }: Thread) =>
  isRecord(forkedFrom?.transfer) ? forkedFrom.transfer : undefined
const transferIdOf = (thread: Thread) => transferOf(thread)?.transferId

/**
 * Built from the saved thread alone, so a repeated commit gets the same kind of answer as the
 * first.
 */
function answer(thread: Thread): object {
  const branchRenamed = transferOf(thread)?.branchRenamed === true
  return { kind: 'commit', thread, branch: thread.worktreeBranch ?? null, branchRenamed }
}

/** Returns a function that replaces a path in JSON text. */
function renamePath(from: string, to: string): (text: string) => string {
  // The path as it stands inside a JSON string, without the outer quotes. A backslash is doubled
  // there, so searching for the plain path would miss it.
  const quoted = (path: string) => JSON.stringify(path).slice(1, -1)
  return (text) => text.replaceAll(quoted(from), quoted(to))
}

/**
 * Gives undefined if there is no plan or it doesn't fit the schema. `clear` then removes only the
 * transfer's own folder.
 */
async function readPlan(place: string): Promise<Plan | undefined> {
  const text = await readFile(join(place, 'plan.json'), 'utf8').catch(() => undefined)
  // The host writes this plan before it creates anything. If the file is incomplete, the host was killed
  // while writing it, so there is nothing else to remove.
  return text === undefined ? undefined : PlanSchema.safeParse(parseJson(text)).data
}

async function readPiece(bytes: AsyncIterable<Buffer>): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of bytes) chunks.push(chunk)
  return Buffer.concat(chunks)
}
