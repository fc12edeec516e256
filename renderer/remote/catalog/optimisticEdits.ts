import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { addEdit, confirmEdit, type PendingEdits, withdrawEdit } from '../../state/app/pendingEdits.ts'
import { setOrDrop } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { withPending } from '../../state/threads/pendingThread.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import type { CatalogEdit, CatalogRow, CatalogRowKind } from '../../threads/hostConnectionAdapter.ts'

/**
 * How long after a change to wait for lists that the host read before it. Most of them have arrived by then.
 */
const LAST_WORD_MS = 5000

interface QueuedWrite {
  coalesceKey: string | undefined
  isStarted: boolean
  /**
   * Set if a later write makes this one unnecessary before it is sent. Settles with the result of the later
   * write.
   */
  replacement: Promise<void> | undefined
  /** Settles together with the write. Never rejects. */
  settled: Promise<unknown>
}

/** The latest write for each thread or project. */
const latestWrites = new Map<string, QueuedWrite>()

/**
 * Shows a change of a thread or project immediately and sends it to the host, after earlier changes. If the
 * host refuses it, the change is reverted, unless the user has changed the value again. Settles with the
 * host's answer; use `reportCommandFailure` to show an error.
 */
export function commitOptimisticCatalogEdit<Kind extends CatalogRowKind>(
  edit: CatalogEdit<Kind>,
): Promise<void> {
  const { kind, row, patch } = edit
  const rowKey = `${kind}:${row.id}`
  const begun = addEdit(pendingEdits(kind, row.id), row, patch, edit.serverGeneratedFields)
  const { revision } = begun
  setPendingEdits(kind, row.id, begun)
  edit.apply()

  const previous = latestWrites.get(rowKey)
  const { coalesceKey } = edit
  const queued: QueuedWrite = {
    coalesceKey,
    isStarted: false,
    replacement: undefined,
    settled: Promise.resolve(),
  }
  /** Returns the pending edits that include this one. Undefined once they are settled or discarded. */
  const current = () => {
    const edits = pendingEdits(kind, row.id)
    return edits?.id === begun.id ? edits : undefined
  }

  async function write(): Promise<void> {
    const sent = current()
    if (queued.replacement || !sent) return
    queued.isStarted = true
    try {
      await edit.write()
    } catch (error) {
      const edits = current()
      if (edits) takeBack(edit, edits, revision, isOutcomeUncertainError(error))
      throw error
    }
    const edits = current()
    if (!edits) return
    setPendingEdits(kind, row.id, confirmEdit(edits, patch, revision, sent))
    setTimeout(() => followOthers(edit, current(), revision), LAST_WORD_MS)
  }

  const run = previous ? previous.settled.then(write) : write()
  queued.settled = run.then(
    () => undefined,
    () => undefined,
  )
  latestWrites.set(rowKey, queued)
  void queued.settled.then(() => {
    if (latestWrites.get(rowKey) === queued) latestWrites.delete(rowKey)
  })
  const outcome = run.then(() => queued.replacement)
  const isReplacing = coalesceKey !== undefined && previous?.coalesceKey === coalesceKey
  if (isReplacing && !previous.isStarted) previous.replacement = outcome
  return outcome
}

/**
 * Applies the host's value if another client has changed the same fields right after this change. The host
 * will then never confirm the local value.
 */
function followOthers<Kind extends CatalogRowKind>(
  { kind, row, restore }: CatalogEdit<Kind>,
  edits: Edits<Kind>,
  revision: number,
): void {
  if (!edits || edits.revision !== revision) return
  const { base, patch, serverGeneratedFields } = edits
  const fields = Object.keys(patch) as (keyof CatalogRow<Kind> & string)[]
  const isOverruled = fields.some(
    (field) => !serverGeneratedFields.includes(field) && !isSameData(base[field], patch[field]),
  )
  if (!isOverruled) return
  setPendingEdits(kind, row.id, undefined)
  restore(base)
}

function takeBack<Kind extends CatalogRowKind>(
  { kind, row, patch, restore }: CatalogEdit<Kind>,
  edits: PendingEdits<CatalogRow<Kind>>,
  revision: number,
  isUnknown: boolean,
): void {
  const withdrawn = withdrawEdit(edits, patch, revision)
  setPendingEdits(kind, row.id, withdrawn.edits)
  // If the outcome is unknown, the host may have applied the change. Keep showing it until the host's list is
  // read again.
  if (!isUnknown && withdrawn.fields.length > 0) restore(withdrawn.row)
}

type Edits<Kind extends CatalogRowKind> = PendingEdits<CatalogRow<Kind>> | undefined

function pendingEdits<Kind extends CatalogRowKind>(kind: Kind, id: string): Edits<Kind> {
  const { pendingByThreadId, pendingEditsByProjectId } = useAppStore.getState()
  return (kind === 'thread' ? pendingByThreadId[id]?.edits : pendingEditsByProjectId[id]) as Edits<Kind>
}

function setPendingEdits<Kind extends CatalogRowKind>(kind: Kind, id: string, edits: Edits<Kind>): void {
  useAppStore.setState(({ pendingByThreadId, pendingEditsByProjectId }) =>
    kind === 'thread'
      ? { pendingByThreadId: withPending(pendingByThreadId, id, { edits: edits as Edits<'thread'> }) }
      : { pendingEditsByProjectId: setOrDrop(pendingEditsByProjectId, id, edits as Edits<'project'>) },
  )
}
