import { createHash } from 'node:crypto'
import type {
  FileCheckpoint,
  FileCheckpointTurn,
} from '../../renderer/contracts/records/threads/fileCheckpoint.ts'
import { notFound } from '../http/hostError.ts'
import type { Store } from '../store/openStore.ts'
import { git, runGit } from './git.ts'
import { requireRepository } from './repository.ts'
import { restoreFiles } from './restoreFiles.ts'
import { snapshotFolder, type Snapshot } from './snapshotFolder.ts'

/** `before` a message was sent, or `after` the turn that it began. Both may be told by the same item. */
type Moment = 'before' | 'after'

type Row = {
  key: number
  moment: Moment
  item_id: string
  base_item_id: string | null
  repository: string
  tree: string
  left_out: string
  created_at: string
}

/**
 * The files of a project as they were at a thread's messages and at the ends of its turns. Git keeps them as trees
 * with references of their own, which neither branches nor logs show; the store knows which is which.
 */
export class FileCheckpoints {
  readonly #store: Store

  constructor(store: Store) {
    this.#store = store
  }

  /** A message that is sent again keeps its first checkpoint: the agent may have changed files since. */
  async create(folder: string, threadId: string, itemId: string): Promise<FileCheckpoint> {
    const { commonDir } = await requireRepository(folder)
    const known = this.#find(threadId, 'before', itemId)
    if (known) return asCheckpoint(known)
    const snapshot = await snapshotFolder(folder)
    return asCheckpoint(await this.#keep(threadId, 'before', { itemId, repository: commonDir, snapshot }))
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
    // Clients may ask late. What was there before the next message is then nearer to the turn's end than now.
    const base = this.#find(threadId, 'before', baseItemId)
    const next = base && this.#all(threadId).find(({ moment, key }) => moment === 'before' && key > base.key)
    const snapshot = next ? asSnapshot(next) : await snapshotFolder(folder)
    return asTurn(
      await this.#keep(threadId, 'after', { itemId, baseItemId, repository: commonDir, snapshot }),
    )
  }

  list(threadId: string): { checkpoints: FileCheckpoint[]; turns: FileCheckpointTurn[] } {
    const rows = this.#all(threadId)
    return {
      checkpoints: rows.filter(({ moment }) => moment === 'before').map(asCheckpoint),
      turns: rows.filter(({ moment }) => moment === 'after').map(asTurn),
    }
  }

  async restore(folder: string, threadId: string, itemId: string): Promise<void> {
    const row = this.#find(threadId, 'before', itemId) ?? this.#find(threadId, 'after', itemId)
    if (!row) throw notFound('There is no checkpoint of the files for this message.')
    await restoreFiles(folder, asSnapshot(row))
  }

  /** Lets go of all that was kept for a thread; git then cleans up in its own time. */
  async forget(threadId: string): Promise<void> {
    const rows = this.#all(threadId)
    this.#store.prepare('DELETE FROM file_checkpoints WHERE thread_id = ?').run(threadId)
    for (const { repository, moment, item_id: itemId } of rows) {
      const args = ['--git-dir=.', 'update-ref', '-d', reference(threadId, moment, itemId)]
      // The repository may be gone by now, and all of this with it.
      await runGit(repository, args).catch(() => undefined)
    }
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
      .run(
        threadId,
        moment,
        itemId,
        baseItemId,
        repository,
        tree,
        JSON.stringify(leftOut),
        new Date().toISOString(),
      )
    return this.#find(threadId, moment, itemId)!
  }

  #find(threadId: string, moment: Moment, itemId: string): Row | undefined {
    return this.#store
      .prepare('SELECT * FROM file_checkpoints WHERE thread_id = ? AND moment = ? AND item_id = ?')
      .get<Row>(threadId, moment, itemId)
  }

  #all(threadId: string): Row[] {
    return this.#store
      .prepare('SELECT * FROM file_checkpoints WHERE thread_id = ? ORDER BY key')
      .all<Row>(threadId)
  }
}

function asSnapshot({ tree, left_out: leftOut }: Row): Snapshot {
  return { tree, leftOut: JSON.parse(leftOut) as string[] }
}

function asCheckpoint({
  item_id: checkpointItemId,
  tree: commit,
  created_at: createdAt,
}: Row): FileCheckpoint {
  return { checkpointItemId, commit, createdAt }
}

function asTurn(row: Row): FileCheckpointTurn {
  return { ...asCheckpoint(row), ...(row.base_item_id && { baseCheckpointItemId: row.base_item_id }) }
}

/** Ids may hold anything, names of references may not. */
function reference(threadId: string, moment: Moment, itemId: string): string {
  const short = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 20)
  return `refs/quorvane/${short(threadId)}/${moment}/${short(itemId)}`
}
