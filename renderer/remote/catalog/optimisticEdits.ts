import { withFields } from '../../state/app/recordKeys.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import type { CatalogEdit, CatalogRow, CatalogRowKind } from '../../threads/hostConnectionAdapter.ts'
import { markHostRowsForReapply } from '../rows/reapplyMarks.ts'
import {
  catalogRowKey,
  dropPatchRecord,
  ensurePatchRecord,
  patchRecordOf,
  type PatchRecord,
} from './patches.ts'

interface QueuedWrite {
  coalesceKey: string | undefined
  isStarted: boolean
  isSuperseded: boolean
  /** Settles with the write. Never rejects. */
  settled: Promise<unknown>
}

/** The latest write of each row. */
const latestWrites = new Map<string, QueuedWrite>()

/**
 * Shows a change at once and sends it to the row's host, after earlier changes of the same row. What the host refuses
 * is taken back, unless the user changed it again meanwhile. Resolves or rejects with the host's answer; tell the user
 * of a failure with `reportCommandFailure`.
 */
export function commitOptimisticCatalogEdit<Kind extends CatalogRowKind>(
  edit: CatalogEdit<Kind>,
): Promise<void> {
  const rowKey = catalogRowKey(edit.kind, edit.row.id)
  const record = ensurePatchRecord(rowKey, edit.row)
  const fields = Object.keys(edit.patch)
  const revision = ++record.revision
  Object.assign(record.patch, edit.patch)
  for (const field of fields) record.fieldRevisions[field] = revision
  for (const field of edit.serverGeneratedFields ?? []) record.serverGeneratedFields.add(field)
  edit.apply()

  const previous = latestWrites.get(rowKey)
  const { coalesceKey } = edit
  if (previous && coalesceKey !== undefined && previous.coalesceKey === coalesceKey && !previous.isStarted) {
    previous.isSuperseded = true
  }
  const queued: QueuedWrite = {
    coalesceKey,
    isStarted: false,
    isSuperseded: false,
    settled: Promise.resolve(),
  }
  const isCurrent = () => patchRecordOf(rowKey) === record

  async function write(): Promise<void> {
    // The row went away, or a later change carries the value.
    if (queued.isSuperseded || !isCurrent()) return
    queued.isStarted = true
    const observationsBefore = { ...record.fieldObservations }
    try {
      await edit.write()
    } catch (error) {
      if (isCurrent()) takeBack(edit, rowKey, record, revision, isOutcomeUncertainError(error))
      throw error
    }
    if (!isCurrent()) return
    for (const field of fields) {
      // A row that came meanwhile with another value is newer than this edit, or older: the next one tells.
      if (record.fieldObservations[field] !== observationsBefore[field]) continue
      record.base = withFields(record.base, { [field]: edit.patch[field as keyof typeof edit.patch] })
    }
    record.confirmedRevision = revision
    record.confirmedAt = Date.now()
    if (record.observedMatchRevision === record.revision && revision === record.revision) {
      dropPatchRecord(rowKey)
    }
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
  return run
}

/** Only the fields that no later change has set again. */
function takeBack<Kind extends CatalogRowKind>(
  { row, patch, restore }: CatalogEdit<Kind>,
  rowKey: string,
  record: PatchRecord,
  revision: number,
  isUnknown: boolean,
): void {
  const fields = Object.keys(patch).filter((field) => record.fieldRevisions[field] === revision)
  for (const field of fields) {
    delete record.patch[field]
    delete record.fieldRevisions[field]
  }
  if (Object.keys(record.fieldRevisions).length === 0) dropPatchRecord(rowKey)
  if (fields.length === 0) return
  // The host may have it: the change stays on screen until the host's row, read again, says what became of it.
  if (isUnknown) {
    if (row.remoteServerId) markHostRowsForReapply(row.remoteServerId)
    return
  }
  restore(withFields(record.base, record.patch) as unknown as CatalogRow<Kind>)
}
