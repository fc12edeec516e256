import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import type {
  FileCheckpoint,
  FileCheckpointTurn,
} from '../../renderer/contracts/records/threads/fileCheckpoint.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import type { Store } from '../store/openStore.ts'
import { git, runGit } from './git.ts'
import { keepOthersLines, type TurnChanges } from './keepOthersLines.ts'
import { withoutEdits } from './withoutEdits.ts'
import { movedFiles } from './movedFiles.ts'
import { requireRepository } from './repository.ts'
import { changesBetween, changesToRestore, restoreFiles } from './restoreFiles.ts'
import { snapshotFolder, type Snapshot } from './snapshotFolder.ts'

/**
 * `before` a message was sent, or `after` the turn that it began, by the item that a client names. Both may be told by the
 * same item. At the `end` of each turn the host itself looks, by its message; with the one that a kill of the host cut off,
 * `later` lists what has changed since then. What the user wrote in our own editor during the turn is kept as `edits`. A revert
 * keeps a `copy` of the files and what it made of them.
 */
type Moment = 'before' | 'after' | 'end' | 'later' | 'edits' | 'copy' | 'reverted'

/** What a revert did, and the name under which `restore` takes it back. `left`: what the agent changed too, and stays. */
export type FilesReverted = { files: string[]; copyItemId?: string; left: string[] }

/** By thread. Turns end in one place and are asked about in others. */
const ending = new Map<string, Promise<unknown>>()

/** By thread and message: those that are being made. Whoever sends a message and its thread both ask for them. */
const beginning = new Map<string, Beginning>()

type Beginning = {
  made: Promise<FileCheckpoint>
  /** Settles when an agent has waited long enough for it. */
  inTime: Promise<unknown>
}

/** A file that the user has changed in our own editor, by its path in the folder. */
export type UserEdit = { path: string; before: Buffer | undefined; after: Buffer | undefined }

const NO_FILE = '-'

/** Large repositories may need longer. By then the agent works, and the files may show its first changes. */
const AGENT_WAIT_MS = 5_000

/** By repository. Git writes its whole list of references anew for each removal, and refuses two at once. */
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
/** Of many ignored files the names are packed. */
type Row = BriefRow & { left_out: string | Uint8Array }

/** All but the list of ignored files, which can be long and would be read for every message of a thread. */
const BRIEF = 'key, thread_id, moment, item_id, base_item_id, repository, tree, created_at'

/**
 * The files of a project as they were at a thread's messages and at the ends of its turns. Git keeps them as trees
 * with references of their own, which neither branches nor logs show; the store knows which is which.
 */
export class FileCheckpoints {
  readonly #store: Store

  constructor(store: Store) {
    this.#store = store
  }

  /**
   * A message that is sent again keeps its first checkpoint: the agent may have changed files since. Not so the last ones
   * that reached none, whether this is one of them or takes them along: what has changed meanwhile is the user's work.
   */
  create(folder: string, threadId: string, itemId: string): Promise<FileCheckpoint> {
    return this.#begin(folder, threadId, itemId).made
  }

  /** Wait for it before an agent may touch the files. It can do without one. */
  async createInTime(folder: string, threadId: string, itemId: string): Promise<void> {
    await this.#begin(folder, threadId, itemId).inTime
  }

  /**
   * For a message that steers. What is there was done for the message before it, and what the turn does from now on belongs to
   * this one. The agent goes on meanwhile.
   */
  async createDuringTurn(folder: string, threadId: string, itemId: string): Promise<void> {
    // Two may be read at once, and keep their order.
    const earlier = ending.get(threadId)
    const create = async () => {
      await earlier
      const former = this.#lastMessage(threadId)
      await this.create(folder, threadId, itemId)
      const read = this.#find(threadId, 'before', itemId)
      if (!former || !read || former.item_id === itemId) return
      const { item_id: formerId, repository } = former
      // The agent may yet move, and what is noted for this message then tells of another folder.
      this.#drop(threadId, 'end', formerId)
      await this.#keep(threadId, 'end', { itemId: formerId, repository, snapshot: asSnapshot(read) })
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

  /** The state in which a turn left the files. `baseItemId` names the checkpoint from which it began. */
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
   * The agent goes on in another folder of the repository, and a revert acts there: what counts is how that looks now. Files
   * of two folders don't tell what it has changed.
   */
  async moveTurn(folder: string, threadId: string): Promise<void> {
    if (!this.#lastMessage(threadId)) return
    const earlier = ending.get(threadId)
    const move = snapshotMovedTo(folder).then(async (snapshot) => {
      // It may just have read another message.
      await earlier
      const { item_id: itemId, repository } = this.#lastMessage(threadId)!
      this.#drop(threadId, 'before', itemId)
      return this.#keep(threadId, 'before', { itemId, repository, snapshot })
    })
    await this.#whileEnding(threadId, move)
  }

  /** What changes from now on, until the next message, is not the agent's work. */
  async endTurn(folder: string, threadId: string): Promise<void> {
    const endedAt = Date.now()
    await ending.get(threadId)
    const message = this.#lastMessage(threadId)
    if (!message) return
    const { item_id: itemId, repository, tree } = message
    // Git takes its time to look, and the user may write a new file meanwhile.
    const isOfLater = async (path: string, changedAt: number) =>
      Math.floor(changedAt) > endedAt &&
      (await git(folder, ['ls-tree', '--name-only', tree, '--', path])) === ''
    const end = snapshotFolder(folder, undefined, isOfLater).then((snapshot) => {
      // A message that was sent during a turn gets the end of its own turn later.
      this.#drop(threadId, 'end', itemId)
      return this.#keep(threadId, 'end', { itemId, repository, snapshot })
    })
    await this.#whileEnding(threadId, end)
  }

  /** The last turn was cut off, and whoever did that may have left no time to look. */
  async endCutTurn(folder: string, threadId: string, endedAt: string): Promise<void> {
    const message = this.#lastMessage(threadId)
    const end = message && this.#find(threadId, 'end', message.item_id)
    // An older one is that of the turn during which the message was sent.
    if (!message || (end && end.created_at >= endedAt)) return
    await this.endTurn(folder, threadId)
    const { item_id: itemId, repository, tree: before } = message
    const { tree } = this.#find(threadId, 'end', itemId)!
    const later: string[] = []
    for (const { path } of await changesBetween(folder, before, tree)) {
      const file = await lstat(join(folder, path)).catch(() => undefined)
      if (file && file.ctimeMs > Date.parse(endedAt)) later.push(path)
    }
    if (later.length === 0) return
    this.#drop(threadId, 'later', itemId)
    await this.#keep(threadId, 'later', { itemId, repository, snapshot: { tree, leftOut: later } })
  }

  /** The user has written or deleted a file while the agent was at work. Without contents there was, or is, none. */
  async noteEdit(folder: string, threadId: string, { path, before, after }: UserEdit): Promise<void> {
    const message = this.#lastMessage(threadId)
    if (!message || (before && after?.equals(before))) return
    const earlier = ending.get(threadId)
    const note = async () => {
      const store = async (input: Buffer | undefined) =>
        input
          ? (await git(folder, ['hash-object', '-w', `--path=${path}`, '--stdin'], { input })).trim()
          : NO_FILE
      const edit = [await store(before), await store(after), path].join(' ')
      await earlier
      const { item_id: itemId, repository } = message
      const known = this.#find(threadId, 'edits', itemId)
      const leftOut = [...(known ? asSnapshot(known).leftOut : []), edit]
      // Git must not clean the contents away.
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

  /** The files that a revert to this moment would change, those of the agent's turns since, and where that takes more along. */
  async filesToRevert(
    folder: string,
    threadId: string,
    itemId: string,
  ): Promise<{ files: string[]; withOthersWork: string[]; pushed: string[] }> {
    const row = this.#require(threadId, itemId)
    const present = await snapshotFolder(folder)
    const { files, turns } = await this.#filesSince(folder, threadId, row, present)
    const { withOthersWork } = await keepOthersLines(folder, {
      present,
      wanted: asSnapshot(row),
      files,
      turns,
    })
    return { files, withOthersWork, pushed: await findPushed(folder, present, files) }
  }

  /**
   * Takes back what the agent's turns have changed since, or only the `chosen` files. What others did between the turns stays, and
   * so does what the user did in our own editor.
   */
  async revert(
    folder: string,
    threadId: string,
    itemId: string,
    chosen?: readonly string[],
  ): Promise<FilesReverted | undefined> {
    const row = this.#require(threadId, itemId)
    const present = await snapshotFolder(folder)
    const { files: all, left, turns } = await this.#filesSince(folder, threadId, row, present)
    const files = chosen ? all.filter((path) => chosen.includes(path)) : all
    if (files.length === 0) return left.length > 0 ? { files, left } : undefined
    const { repository } = row
    const copyItemId = randomUUID()
    await this.#keep(threadId, 'copy', { itemId: copyItemId, repository, snapshot: present })
    const { state } = await keepOthersLines(folder, { present, wanted: asSnapshot(row), files, turns })
    await restoreFiles(folder, state, new Set(files))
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
    // An earlier try whose answer got lost has brought some back by now.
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
   * Lets go of all that was kept for a thread, or only of what was kept before a time; git then cleans up in its own time.
   * What git refuses stays known, for another try.
   */
  async forget(threadId: string, before?: string): Promise<void> {
    await ending.get(threadId)
    const rows = this.#all(threadId).filter((row) => before === undefined || row.created_at < before)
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
    // It may be gone by now, and all of this with it.
    if (existsSync(join(repository, 'HEAD'))) {
      const references = rows.map((row) => reference(row.thread_id, row.moment, row.item_id))
      const input = references.map((name) => `delete ${name}\n`).join('')
      await git(repository, ['--git-dir=.', 'update-ref', '--stdin'], { input })
    }
    this.#store.transaction(() => {
      for (const row of rows) this.#drop(row.thread_id, row.moment, row.item_id)
    })
  }

  /** A project's folder has moved. Of threads that are gone something may still be kept, too. */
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

  /** Threads that are gone and for which nothing was kept since then, but something still is. */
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
  ): Promise<Pick<FilesReverted, 'files' | 'left'> & { turns: TurnChanges[] }> {
    await ending.get(threadId)
    const turns: TurnChanges[] = []
    const byAgent = new Set<string>()
    const changedLater = new Set<string>()
    for (const message of this.#all(threadId)) {
      const isLater = row.moment === 'before' ? message.key >= row.key : message.key > row.key
      if (message.moment !== 'before' || !isLater || this.#wasRefused(message)) continue
      const end = this.#endOf(threadId, message.item_id)
      const { tree } = end ?? present
      const changes = await changesBetween(folder, message.tree, tree)
      if (changes.length === 0) continue
      const until = end?.created_at ?? new Date().toISOString()
      const moved = await movedFiles(folder, { since: message.created_at, until, tree })
      const later = this.#find(threadId, 'later', message.item_id)
      const since = new Set(later && asSnapshot(later).leftOut)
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
          // What the agent did to it before, between and after the user's edits, if anything.
          if (edited.get(path)!.length > 0) byAgent.add(path)
          byOthers.push(path)
          continue
        }
        if (moved.has(path) || since.has(path)) byOthers.push(path)
        else own.add(path)
        if (!moved.has(path)) (since.has(path) ? changedLater : byAgent).add(path)
      }
      turns.push({ before: message.tree, end: tree, own, byOthers }, ...[...edited.values()].flat())
    }
    const restorable = new Set(
      (await changesToRestore(folder, present, asSnapshot(row))).map(({ path }) => path),
    )
    const files = [...restorable].filter((path) => byAgent.has(path))
    const changed = await changesBetween(folder, present.tree, row.tree)
    const isLeft = (path: string) => (byAgent.has(path) ? !restorable.has(path) : changedLater.has(path))
    return { files, left: changed.flatMap(({ path }) => (isLeft(path) ? path : [])), turns }
  }

  /** What was there before the next message is nearer to a turn's end than what is there now. */
  #endOf(threadId: string, messageItemId: string): Row | undefined {
    const end = this.#find(threadId, 'end', messageItemId)
    const message = this.#find(threadId, 'before', messageItemId)
    if (end || !message) return end
    const next = this.#all(threadId).find(({ moment, key }) => moment === 'before' && key > message.key)
    return next && this.#find(threadId, 'before', next.item_id)
  }

  /** No agent has got it, and what changed before the next message is the user's work. */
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

/** The agent goes on at once, so a worktree that it has just made for itself must not be read file by file. */
async function snapshotMovedTo(folder: string): Promise<Snapshot> {
  const { gitDir } = await requireRepository(folder)
  // Written once, with the worktree. What isn't one has none, and may hold work that nobody has committed.
  const link = await stat(join(gitDir, 'commondir')).catch(() => undefined)
  if (!link || Date.now() - link.mtimeMs > JUST_MADE_MS) return snapshotFolder(folder)
  return { tree: (await git(folder, ['rev-parse', 'HEAD^{tree}'])).trim(), leftOut: [] }
}

/** The files that remotes have as they are here: there the agent's work stays. */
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

/** Each message has a list of its own, and some projects ignore thousands of files one by one. */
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

/** Ids may hold anything, names of references may not. */
function reference(threadId: string, moment: Moment, itemId: string): string {
  const short = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 20)
  return `refs/quorvane/${short(threadId)}/${moment}/${short(itemId)}`
}
