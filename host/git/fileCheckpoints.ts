import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type {
  FileCheckpoint,
  FileCheckpointTurn,
} from '../../renderer/contracts/records/threads/fileCheckpoint.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import type { FileContents } from '../hostSignals.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import type { Store } from '../store/openStore.ts'
import { findUncertainFiles } from './findUncertainFiles.ts'
import { git, runGit } from './git.ts'
import { keepOthersLines, type TurnChanges } from './keepOthersLines.ts'
import { NO_FILE, withoutEdits } from './withoutEdits.ts'
import { movedFiles } from './movedFiles.ts'
import { requireRepository } from './repository.ts'
import { changesBetween, changesToRestore, restoreFiles } from './restoreFiles.ts'
import { withCopyKept } from './safetyCopies.ts'
import { snapshotFolder, type Snapshot } from './snapshotFolder.ts'

/**
 * The kind of a checkpoint:
 * - `before`: before a message was sent, stored under the message's id.
 * - `after`: after the turn that the message started, stored under the id of the turn's last item.
 * - `end`: the end of the agent's work on a message, recorded by the host under the message's id.
 * - `later`: the files of a turn that the agent may not have written, listed as left out. Recorded with `end`.
 * - `edits`: what the user changed in our own editor during a turn.
 * - `copy` and `reverted`: the files before and after a revert.
 */
type Moment = 'before' | 'after' | 'end' | 'later' | 'edits' | 'copy' | 'reverted'

/**
 * The result of a revert. To undo the revert, pass `copyItemId` to `restore`. `left` lists files that the
 * agent may have changed as well, but that the revert left as they are.
 */
export type FilesReverted = { files: string[]; copyItemId?: string; left: string[] }

/**
 * Keyed by thread: what is still being recorded about a turn, such as its end or the user's edits. Other
 * calls for the same thread wait for this.
 */
const ending = new Map<string, Promise<unknown>>()

/**
 * Keyed by thread and message: the checkpoints that are being created. For each message, both the client and
 * the host request one, and share the result.
 */
const beginning = new Map<string, Beginning>()

type Beginning = {
  made: Promise<FileCheckpoint>
  /**
   * Resolves when the checkpoint exists, has failed, or has taken so long that the agent starts without it.
   */
  inTime: Promise<unknown>
}

/** A change that the user made in our own editor. The path is relative to the folder. */
export type UserEdit = { path: string; before: FileContents; after: FileContents }

/**
 * The longest that an agent waits for a checkpoint. Large repositories may need more time, and their
 * checkpoint may then include the agent's first changes.
 */
const AGENT_WAIT_MS = 5_000

/**
 * Deletes the checkpoints of a repository one after another: Git rewrites its whole list of refs each time,
 * and refuses to delete two at once.
 */
const inForgettingQueue = createKeyedQueue()

const JUST_MADE_MS = 30_000
const WORTH_PACKING = 1000

type BriefRow = {
  key: number
  thread_id: string
  moment: Moment
  item_id: string
  base_item_id: string | null
  repository: string
  tree: string
  created_at: string
}
/** A long list of ignored files is stored compressed. */
type Row = BriefRow & { left_out: string | Uint8Array }

/**
 * All columns except the list of ignored files, which can be long and isn't needed
 * for every message of a thread.
 */
const BRIEF = 'key, thread_id, moment, item_id, base_item_id, repository, tree, created_at'

/**
 * Stores the state of a project's files at each message of a thread and at the end of each turn. Git
 * keeps these as trees with their own refs, which appear neither as branches nor in logs. The host's
 * store maps them to messages.
 */
export class FileCheckpoints {
  readonly #store: Store

  constructor(store: Store) {
    this.#store = store
  }

  /**
   * Creates the checkpoint for a message. If the message is sent again, its first checkpoint is kept, because
   * the agent may have changed files since.
   *
   * If no agent has received the latest messages, only the user can have changed files since. These messages
   * get new checkpoints.
   */
  create(folder: string, threadId: string, itemId: string): Promise<FileCheckpoint> {
    return this.#begin(folder, threadId, itemId).made
  }

  /**
   * Wait for this before an agent may change files. If the checkpoint takes too long or fails,
   * the agent starts without it.
   */
  async createInTime(folder: string, threadId: string, itemId: string): Promise<void> {
    await this.#begin(folder, threadId, itemId).inTime
  }

  /**
   * Creates the checkpoint for a message that the user sends while the agent is working. Changes so far
   * belong to the previous message, and later ones to this message. The agent doesn't wait for the
   * checkpoint.
   */
  async createDuringTurn(folder: string, threadId: string, itemId: string): Promise<void> {
    // Wait for the checkpoint of the previous message: two messages may arrive at once, and must keep their
    // order.
    const earlier = ending.get(threadId)
    const create = async () => {
      await earlier
      const former = this.#lastMessage(threadId)
      await this.create(folder, threadId, itemId)
      const read = this.#find(threadId, 'before', itemId)
      if (!former || !read || former.item_id === itemId) return
      const { item_id: formerId, repository } = former
      // The new checkpoint also shows how the previous message's turn ended. Store that separately, because
      // the new checkpoint is replaced if the agent moves to another folder.
      this.#drop(threadId, 'end', formerId)
      await this.#keep(threadId, 'end', { itemId: formerId, repository, snapshot: asSnapshot(read) })
      await this.#keepUncertain(folder, former, read.tree)
    }
    await this.#whileEnding(threadId, create())
  }

  #begin(folder: string, threadId: string, itemId: string): Beginning {
    const key = `${threadId} ${itemId}`
    const known = beginning.get(key)
    if (known) return known
    const made = this.#create(folder, threadId, itemId).finally(() => beginning.delete(key))
    const inTime = Promise.race([made, wait(AGENT_WAIT_MS, undefined, { ref: false })]).catch(() => undefined)
    const begun = { made, inTime }
    beginning.set(key, begun)
    return begun
  }

  async #create(folder: string, threadId: string, itemId: string): Promise<FileCheckpoint> {
    const { commonDir: repository } = await requireRepository(folder)
    const unsent = this.#lastUnsent(threadId)
    const known = this.#find(threadId, 'before', itemId)
    if (known && !unsent.includes(itemId)) return asCheckpoint(known)
    const snapshot = await snapshotFolder(folder)
    for (const id of unsent) {
      this.#drop(threadId, 'before', id)
      await this.#keep(threadId, 'before', { itemId: id, repository, snapshot })
    }
    return asCheckpoint(await this.#keep(threadId, 'before', { itemId, repository, snapshot }))
  }

  #lastUnsent(threadId: string): string[] {
    const { unheard = [] } = createThreadStateStore(this.#store).read(threadId)
    const isSent = (id: string) => !unheard.some(({ itemId, isGivenUp }) => itemId === id && isGivenUp)
    const ids = this.#all(threadId).flatMap((row) => (row.moment === 'before' ? row.item_id : []))
    return ids.slice(ids.findLastIndex(isSent) + 1)
  }

  /**
   * Returns the state in which a turn left the files. `baseItemId` names the
   * checkpoint at which the turn started.
   */
  async finalize(
    folder: string,
    threadId: string,
    { itemId, baseItemId }: { itemId: string; baseItemId: string },
  ): Promise<FileCheckpointTurn> {
    const { commonDir } = await requireRepository(folder)
    const known = this.#find(threadId, 'after', itemId)
    if (known) return asTurn(known)
    await ending.get(threadId)
    const end = this.#endOf(threadId, baseItemId)
    const snapshot = end ? asSnapshot(end) : await snapshotFolder(folder)
    return asTurn(
      await this.#keep(threadId, 'after', { itemId, baseItemId, repository: commonDir, snapshot }),
    )
  }

  /**
   * Replaces the checkpoint at which the turn started when the agent moves to another folder of the
   * repository. A revert will change the new folder, and comparing it with the old one wouldn't show what the
   * agent has changed.
   */
  async moveTurn(folder: string, threadId: string): Promise<void> {
    if (!this.#lastMessage(threadId)) return
    const earlier = ending.get(threadId)
    const move = snapshotMovedTo(folder).then(async (snapshot) => {
      // The agent may just have received another message during the turn. Wait until the checkpoint of that
      // message exists, because it is then the last one.
      await earlier
      const { item_id: itemId, repository } = this.#lastMessage(threadId)!
      this.#drop(threadId, 'before', itemId)
      return this.#keep(threadId, 'before', { itemId, repository, snapshot })
    })
    await this.#whileEnding(threadId, move)
  }

  /**
   * Records the end of the agent's turn. Changes between now and the next message aren't the agent's. `cutAt`
   * is the time at which the host was killed during the turn.
   */
  async endTurn(folder: string, threadId: string, cutAt?: number): Promise<void> {
    const endedAt = Date.now()
    await ending.get(threadId)
    const message = this.#lastMessage(threadId)
    if (!message) return
    const { item_id: itemId, repository, tree } = message
    // The snapshot takes a while. Leave out new files that the user writes meanwhile.
    const isOfLater = async (path: string, changedAt: number) =>
      Math.floor(changedAt) > endedAt &&
      (await git(folder, ['ls-tree', '--name-only', tree, '--', path])) === ''
    const end = snapshotFolder(folder, undefined, isOfLater).then(async (snapshot) => {
      // If the message was sent while an earlier turn was running, the end of that turn is stored for this
      // message. Replace it with the end of the message's own turn.
      this.#drop(threadId, 'end', itemId)
      await this.#keep(threadId, 'end', { itemId, repository, snapshot })
      await this.#keepUncertain(folder, { ...message, cutAt }, snapshot.tree)
    })
    await this.#whileEnding(threadId, end)
  }

  /** Records the end of a turn that was cut off when the host was killed, at the time `endedAt`. */
  async endCutTurn(folder: string, threadId: string, endedAt: string): Promise<void> {
    const message = this.#lastMessage(threadId)
    const end = message && this.#find(threadId, 'end', message.item_id)
    // Do nothing if the end of this turn is already recorded. If the recorded end is older than `endedAt`, it
    // belongs to an earlier turn, which was still running when the message was sent.
    if (!message || (end && end.created_at >= endedAt)) return
    await this.endTurn(folder, threadId, Date.parse(endedAt))
  }

  /**
   * Records which files of a turn others may have changed. Call this right after the turn, because later changes
   * replace the times of the files.
   */
  async #keepUncertain(folder: string, turn: BriefRow & { cutAt?: number | undefined }, tree: string) {
    const { thread_id: threadId, item_id: itemId, repository } = turn
    const changes = await changesBetween(folder, turn.tree, tree)
    const leftOut = await findUncertainFiles(this.#store, folder, turn, changes)
    this.#drop(threadId, 'later', itemId)
    if (leftOut.length === 0) return
    await this.#keep(threadId, 'later', { itemId, repository, snapshot: { tree, leftOut } })
  }

  /**
   * Records that the user has changed files while the agent was working. Moved files must be listed as gone,
   * and directly after that in their new place.
   */
  async noteEdits(folder: string, threadId: string, edits: readonly UserEdit[]): Promise<void> {
    const message = this.#lastMessage(threadId)
    const changes = edits.filter(({ before, after }) => !(Buffer.isBuffer(before) && isSame(before, after)))
    if (!message || changes.length === 0) return
    const earlier = ending.get(threadId)
    const note = async () => {
      const store = async (path: string, contents: FileContents) => {
        if (!Buffer.isBuffer(contents)) return contents?.stored ?? NO_FILE
        const args = ['hash-object', '-w', `--path=${path}`, '--stdin']
        return (await git(folder, args, { input: contents })).trim()
      }
      const lines: string[] = []
      for (const { path, before, after } of changes)
        lines.push([await store(path, before), await store(path, after), path].join(' '))
      await earlier
      const { item_id: itemId, repository } = message
      const known = this.#find(threadId, 'edits', itemId)
      const leftOut = [...(known ? asSnapshot(known).leftOut : []), ...lines]
      // Create a tree that refers to the contents of the edited files, because Git deletes contents to which
      // nothing refers.
      const blobs = new Set(leftOut.flatMap((line) => line.split(' ').slice(0, 2)))
      blobs.delete(NO_FILE)
      const input = Array.from(blobs, (blob) => `100644 blob ${blob}\t${blob}\n`).join('')
      const tree = (await git(folder, ['mktree'], { input })).trim()
      this.#drop(threadId, 'edits', itemId)
      await this.#keep(threadId, 'edits', { itemId, repository, snapshot: { tree, leftOut } })
    }
    await this.#whileEnding(threadId, note())
  }

  async #whileEnding(threadId: string, work: Promise<unknown>): Promise<void> {
    const settled = work.catch(() => undefined)
    ending.set(threadId, settled)
    try {
      await work
    } finally {
      if (ending.get(threadId) === settled) ending.delete(threadId)
    }
  }

  /**
   * Returns the files that a revert to this message would change. `withOthersWork` lists those in which
   * changes by others may be lost, and `pushed` those whose current version is already on a remote.
   */
  async filesToRevert(
    folder: string,
    threadId: string,
    itemId: string,
  ): Promise<{ files: string[]; withOthersWork: string[]; pushed: string[] }> {
    const row = this.#require(threadId, itemId)
    const present = await snapshotFolder(folder)
    const { files, uncertain, turns } = await this.#filesSince(folder, threadId, row, present)
    const kept = await keepOthersLines(folder, { present, wanted: asSnapshot(row), files, turns })
    const withOthersWork = files.filter((path) => uncertain.has(path) || kept.withOthersWork.includes(path))
    return { files, withOthersWork, pushed: await findPushed(folder, present, files) }
  }

  /**
   * Reverts what the agent has surely changed since this message. If the user was asked about a file, the
   * answer decides instead. Changes that others made between the turns stay, and so do those that the user made
   * in our own editor.
   */
  async revert(
    folder: string,
    threadId: string,
    itemId: string,
    { files: chosen, kept }: Pick<ProcedurePayload<'revertCheckpoint'>, 'files' | 'kept'> = {},
  ): Promise<FilesReverted | undefined> {
    const row = this.#require(threadId, itemId)
    const present = await snapshotFolder(folder)
    const { files: all, uncertain, turns, ...rest } = await this.#filesSince(folder, threadId, row, present)
    const wanted = new Set(chosen)
    // Older clients don't send `kept`, so their users may have been asked about any of these files.
    const asked = new Set(chosen && [...chosen, ...(kept ?? all)])
    // If the user chose none of them, the dialog has said that no files will be reverted.
    const choseNone = asked.size > 0 && wanted.size === 0
    const spared = new Set(all.filter((path) => !asked.has(path) && (choseNone || uncertain.has(path))))
    const files = all.filter((path) => (asked.has(path) ? wanted.has(path) : !spared.has(path)))
    const left = [...rest.left, ...spared]
    if (files.length === 0) return left.length > 0 ? { files, left } : undefined
    const { repository } = row
    const copyItemId = randomUUID()
    await this.#keep(threadId, 'copy', { itemId: copyItemId, repository, snapshot: present })
    const { state } = await keepOthersLines(folder, { present, wanted: asSnapshot(row), files, turns })
    // The `copy` is deleted with the thread, and the client only offers it until the next message. Larger
    // files than a safety copy may contain are only in there.
    const restore = () => restoreFiles(folder, state, new Set(files))
    await withCopyKept(folder, files, restore, { mayLose: 'everything' })
    const snapshot = await snapshotFolder(folder)
    await this.#keep(threadId, 'reverted', { itemId: copyItemId, repository, snapshot })
    return { files, copyItemId, left }
  }

  list(threadId: string): { checkpoints: FileCheckpoint[]; turns: FileCheckpointTurn[] } {
    const rows = this.#all(threadId)
    return {
      checkpoints: rows.filter(({ moment }) => moment === 'before').map(asCheckpoint),
      turns: rows.filter(({ moment }) => moment === 'after').map(asTurn),
    }
  }

  async restore(folder: string, threadId: string, itemId: string): Promise<void> {
    const copy = this.#find(threadId, 'copy', itemId)
    if (copy) return this.#undoRevert(folder, copy)
    await restoreFiles(folder, asSnapshot(this.#require(threadId, itemId)))
  }

  async #undoRevert(folder: string, copy: Row): Promise<void> {
    const { thread_id: threadId, item_id: itemId } = copy
    const present = await snapshotFolder(folder)
    const row = this.#find(threadId, 'reverted', itemId)
    const reverted = row ? asSnapshot(row) : present
    const files = await changesToRestore(folder, reverted, asSnapshot(copy))
    const changed = new Set(
      (await changesBetween(folder, reverted.tree, present.tree)).map(({ path }) => path),
    )
    const wanted = files.flatMap(({ path }) => (changed.has(path) ? [] : path))
    await restoreFiles(folder, asSnapshot(copy), new Set(wanted))
    // An earlier attempt may have restored some files already, although its answer never reached the client.
    // So only report files that still differ.
    const missing = new Set((await changesBetween(folder, present.tree, copy.tree)).map(({ path }) => path))
    const left = files.flatMap(({ path }) => (changed.has(path) && missing.has(path) ? path : []))
    if (left.length === 0) return
    throw new HostError(
      409,
      'files_changed',
      `These files have changed since, and were left as they are:\n${left.join('\n')}`,
    )
  }

  /**
   * Deletes a thread's checkpoints, or only those up to a given time. Git frees the space later.
   * Checkpoints that Git fails to delete stay in the store for another attempt.
   */
  async forget(threadId: string, until?: string): Promise<void> {
    await ending.get(threadId)
    const rows = this.#all(threadId).filter((row) => until === undefined || row.created_at <= until)
    const repositories = [...new Set(rows.map(({ repository }) => repository))]
    const results = await Promise.allSettled(
      repositories.map((repository) => {
        const kept = rows.filter((row) => row.repository === repository)
        return inForgettingQueue(repository, () => this.#forgetRows(repository, kept))
      }),
    )
    for (const result of results) if (result.status === 'rejected') throw result.reason
  }

  async #forgetRows(repository: string, rows: readonly BriefRow[]): Promise<void> {
    // If the repository was deleted, there are no refs left to delete.
    if (existsSync(join(repository, 'HEAD'))) {
      const references = rows.map((row) => reference(row.thread_id, row.moment, row.item_id))
      const input = references.map((name) => `delete ${name}\n`).join('')
      await git(repository, ['--git-dir=.', 'update-ref', '--stdin'], { input })
    }
    this.#store.transaction(() => {
      for (const row of rows) this.#drop(row.thread_id, row.moment, row.item_id)
    })
  }

  /**
   * Updates the paths of repositories after a project's folder was moved. Includes deleted threads,
   * which may still have checkpoints.
   */
  followProject(projectId: string, placeNow: (place: string) => string | undefined): void {
    const kept = this.#store
      .prepare('SELECT DISTINCT repository FROM file_checkpoints')
      .all<{ repository: string }>()
    for (const { repository } of kept) {
      const now = placeNow(repository)
      if (now === undefined) continue
      this.#store
        .prepare(
          `UPDATE file_checkpoints SET repository = ?
           WHERE repository = ? AND thread_id NOT IN (SELECT id FROM threads WHERE project_id IS NOT ?)`,
        )
        .run(now, repository, projectId)
    }
  }

  /** Returns deleted threads that still have checkpoints, all of them from before the given time. */
  removedBefore(time: string): string[] {
    return this.#store
      .prepare(
        'SELECT DISTINCT thread_id AS id FROM file_checkpoints WHERE thread_id NOT IN (SELECT id FROM threads)',
      )
      .all<{ id: string }>()
      .flatMap(({ id }) => (this.#all(id).every((row) => row.created_at < time) ? id : []))
  }

  async #keep(
    threadId: string,
    moment: Moment,
    {
      itemId,
      baseItemId = null,
      repository,
      snapshot: { tree, leftOut },
    }: {
      itemId: string
      baseItemId?: string | null
      repository: string
      snapshot: Snapshot
    },
  ): Promise<Row> {
    await git(repository, ['--git-dir=.', 'update-ref', reference(threadId, moment, itemId), tree])
    this.#store
      .prepare(
        `INSERT OR IGNORE INTO file_checkpoints
           (thread_id, moment, item_id, base_item_id, repository, tree, left_out, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(threadId, moment, itemId, baseItemId, repository, tree, packed(leftOut), new Date().toISOString())
    return this.#find(threadId, moment, itemId)!
  }

  async #filesSince(
    folder: string,
    threadId: string,
    row: Row,
    present: Snapshot,
  ): Promise<Pick<FilesReverted, 'files' | 'left'> & { uncertain: Set<string>; turns: TurnChanges[] }> {
    await ending.get(threadId)
    const turns: TurnChanges[] = []
    const byAgent = new Set<string>()
    const uncertain = new Set<string>()
    for (const message of this.#all(threadId)) {
      const isLater = row.moment === 'before' ? message.key >= row.key : message.key > row.key
      if (message.moment !== 'before' || !isLater || this.#wasRefused(message)) continue
      const end = this.#endOf(threadId, message.item_id)
      const { tree } = end ?? present
      const changes = await changesBetween(folder, message.tree, tree)
      if (changes.length === 0) continue
      const until = end?.created_at ?? new Date().toISOString()
      const moved = await movedFiles(folder, { since: message.created_at, until, tree })
      const own = new Set<string>()
      const byOthers: string[] = []
      const edits = this.#find(threadId, 'edits', message.item_id)
      const edited = await withoutEdits(
        folder,
        { before: message.tree, end: tree },
        edits && asSnapshot(edits),
      )
      for (const { path } of changes) {
        if (edited.has(path)) {
          // If the file has changes besides the user's edits, the agent has made them.
          if (edited.get(path)!.length > 0) byAgent.add(path)
          byOthers.push(path)
          continue
        }
        if (moved.has(path)) byOthers.push(path)
        else own.add(path)
      }
      for (const path of own) byAgent.add(path)
      // While the turn is running, these files aren't recorded yet.
      const later = this.#find(threadId, 'later', message.item_id)
      const found = end
        ? later && asSnapshot(later).leftOut
        : await findUncertainFiles(this.#store, folder, message, changes)
      for (const path of found ?? []) if (own.has(path)) uncertain.add(path)
      turns.push({ before: message.tree, end: tree, own, byOthers }, ...[...edited.values()].flat())
    }
    const restorable = new Set(
      (await changesToRestore(folder, present, asSnapshot(row))).map(({ path }) => path),
    )
    const files = [...restorable].filter((path) => byAgent.has(path))
    const changed = await changesBetween(folder, present.tree, row.tree)
    const left = changed.flatMap(({ path }) => (byAgent.has(path) && !restorable.has(path) ? path : []))
    return { files, left, uncertain, turns }
  }

  /**
   * Returns the files at the end of a message's turn. If the end wasn't recorded, returns their state before
   * the next message, which is closer to it than the current state.
   */
  #endOf(threadId: string, messageItemId: string): Row | undefined {
    const end = this.#find(threadId, 'end', messageItemId)
    const message = this.#find(threadId, 'before', messageItemId)
    if (end || !message) return end
    const next = this.#all(threadId).find(({ moment, key }) => moment === 'before' && key > message.key)
    return next && this.#find(threadId, 'before', next.item_id)
  }

  /** Whether no agent has received the message. Changes before the next message are then the user's. */
  #wasRefused({ thread_id: threadId, item_id: itemId }: BriefRow): boolean {
    const isInHistory = this.#store
      .prepare('SELECT 1 FROM items WHERE thread_id = ? AND id = ?')
      .get(threadId, itemId)
    return !isInHistory && !this.#find(threadId, 'end', itemId)
  }

  #require(threadId: string, itemId: string): Row {
    const row = this.#find(threadId, 'before', itemId) ?? this.#find(threadId, 'after', itemId)
    if (!row) throw notFound('There is no checkpoint of the files for this message.')
    return row
  }

  #drop(threadId: string, moment: Moment, itemId: string): void {
    this.#store
      .prepare('DELETE FROM file_checkpoints WHERE thread_id = ? AND moment = ? AND item_id = ?')
      .run(threadId, moment, itemId)
  }

  #find(threadId: string, moment: Moment, itemId: string): Row | undefined {
    return this.#store
      .prepare('SELECT * FROM file_checkpoints WHERE thread_id = ? AND moment = ? AND item_id = ?')
      .get<Row>(threadId, moment, itemId)
  }

  #lastMessage(threadId: string): BriefRow | undefined {
    return this.#store
      .prepare(
        `SELECT ${BRIEF} FROM file_checkpoints WHERE key =
           (SELECT max(key) FROM file_checkpoints WHERE thread_id = ? AND moment = 'before')`,
      )
      .get<BriefRow>(threadId)
  }

  #all(threadId: string): BriefRow[] {
    return this.#store
      .prepare(`SELECT ${BRIEF} FROM file_checkpoints WHERE thread_id = ? ORDER BY key`)
      .all<BriefRow>(threadId)
  }
}

/**
 * Creates a snapshot of the folder to which an agent has moved. If the folder is a worktree that was just
 * created, uses its commit instead of reading every file: the agent doesn't wait for the snapshot, and may
 * soon change files.
 */
async function snapshotMovedTo(folder: string): Promise<Snapshot> {
  const { gitDir } = await requireRepository(folder)
  // Git only writes this file when it creates a worktree, so the file is as old as the worktree. Main
  // checkouts don't have it. Their files must be read, because they may contain uncommitted work.
  const link = await stat(join(gitDir, 'commondir')).catch(() => undefined)
  if (!link || Date.now() - link.mtimeMs > JUST_MADE_MS) return snapshotFolder(folder)
  return { tree: (await git(folder, ['rev-parse', 'HEAD^{tree}'])).trim(), leftOut: [] }
}

/**
 * Returns the files whose current version is also on a remote. A revert only changes them in this folder, and
 * not on the remote.
 */
async function findPushed(folder: string, present: Snapshot, files: readonly string[]): Promise<string[]> {
  const newest = ['--merged=HEAD', '--sort=-committerdate', '--count=1', '--format=%(objectname)']
  const { exitCode, output } = await runGit(folder, ['for-each-ref', ...newest, 'refs/remotes'])
  const commit = output.toString().trim()
  if (exitCode !== 0 || commit === '' || files.length === 0) return []
  const changed = new Set((await changesBetween(folder, commit, present.tree)).map(({ path }) => path))
  return files.filter((path) => !changed.has(path))
}

function asSnapshot({ tree, left_out: leftOut }: Row): Snapshot {
  const text = typeof leftOut === 'string' ? leftOut : inflateRawSync(leftOut).toString()
  return { tree, leftOut: JSON.parse(text) as string[] }
}

/**
 * Compresses a long list of ignored files. Every message has its own list, and some projects
 * ignore thousands of single files.
 */
function packed(leftOut: readonly string[]): string | Uint8Array {
  const text = JSON.stringify(leftOut)
  return text.length < WORTH_PACKING ? text : deflateRawSync(text)
}

function asCheckpoint({
  item_id: checkpointItemId,
  tree: commit,
  created_at: createdAt,
}: BriefRow): FileCheckpoint {
  return { checkpointItemId, commit, createdAt }
}

function asTurn(row: BriefRow): FileCheckpointTurn {
  return { ...asCheckpoint(row), ...(row.base_item_id && { baseCheckpointItemId: row.base_item_id }) }
}

/**
 * Returns the name of a checkpoint's ref. Ids are hashed, because they may contain
 * characters that Git doesn't allow.
 */
function reference(threadId: string, moment: Moment, itemId: string): string {
  const short = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 20)
  return `refs/quorvane/${short(threadId)}/${moment}/${short(itemId)}`
}

const isSame = (before: Buffer, after: FileContents) => Buffer.isBuffer(after) && after.equals(before)
