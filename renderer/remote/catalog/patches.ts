import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import type { CatalogRow, CatalogRowKind } from '../../threads/hostConnectionAdapter.ts'

/*
 * What the user changed in a host's row is shown at once and sent afterwards. Until the host has caught up, each row
 * that comes from it gets the changes laid over it again.
 */

type Fields = Record<string, unknown>

/** The changes of one row that its host hasn't confirmed yet. */
export interface PatchRecord {
  /** The host's row as last seen; at first, as it was before the first change. */
  base: Fields
  patch: Fields
  /** Of the latest change, counted from 1. */
  revision: number
  /** Of the latest change that the host took, and when it did. */
  confirmedRevision: number
  confirmedAt: number
  /** The latest change when the host's row last looked as the user wants it. */
  observedMatchRevision: number
  /** How often the host's row came with another value for a field than before. */
  fieldObservations: Record<string, number>
  /** The latest change of each field. */
  fieldRevisions: Record<string, number>
  /** Times that the host sets itself: ours are never quite the same. */
  serverGeneratedFields: Set<string>
}

/** Longer than any list of a host is on its way. */
export const LONGEST_LIST_READ_MS = 60_000

const records = new Map<string, PatchRecord>()

export const catalogRowKey = (kind: CatalogRowKind, id: string) => `${kind}:${id}`

export const patchRecordOf = (rowKey: string): PatchRecord | undefined => records.get(rowKey)

export function ensurePatchRecord(rowKey: string, row: object): PatchRecord {
  const known = records.get(rowKey)
  if (known) return known
  const record: PatchRecord = {
    base: row as Fields,
    patch: {},
    revision: 0,
    confirmedRevision: 0,
    confirmedAt: 0,
    observedMatchRevision: 0,
    fieldObservations: {},
    fieldRevisions: {},
    serverGeneratedFields: new Set(),
  }
  records.set(rowKey, record)
  return record
}

export function dropPatchRecord(rowKey: string): void {
  records.delete(rowKey)
}

export function hasCatalogPatch(kind: CatalogRowKind, id: string): boolean {
  return records.has(catalogRowKey(kind, id))
}

/** The row is gone, or another one takes its place. */
export function clearCatalogPatch(kind: CatalogRowKind, id: string): void {
  dropPatchRecord(catalogRowKey(kind, id))
}

/** The row to store when a host sends one: its own, with the user's latest changes. */
export function overlayOptimisticPatch<Kind extends CatalogRowKind>(
  kind: Kind,
  incoming: CatalogRow<Kind>,
): CatalogRow<Kind> {
  const rowKey = catalogRowKey(kind, incoming.id)
  const record = records.get(rowKey)
  if (!record) return incoming
  const row = incoming as unknown as Fields
  for (const field of Object.keys(record.patch)) {
    if (isSameData(record.base[field], row[field])) continue
    record.fieldObservations[field] = (record.fieldObservations[field] ?? 0) + 1
  }
  record.base = row
  const isMatch = Object.keys(record.patch).every(
    (field) => record.serverGeneratedFields.has(field) || isSameData(row[field], record.patch[field]),
  )
  if (isMatch) record.observedMatchRevision = record.revision
  const isConfirmed = record.confirmedRevision >= Math.max(0, ...Object.values(record.fieldRevisions))
  // Somebody may have changed the row again elsewhere before it ever came as it is here.
  const isNewer = Date.now() - record.confirmedAt > LONGEST_LIST_READ_MS
  if (isConfirmed && (isMatch || isNewer)) {
    records.delete(rowKey)
    return incoming
  }
  return withFields(incoming, record.patch as Partial<CatalogRow<Kind>>)
}

/** The target, with the fields that a patch names taken from the source. */
export function pickPatchedFields<Row extends object>(target: Row, source: Row, patch: Partial<Row>): Row {
  const fields = Object.keys(patch) as (keyof Row)[]
  return withFields(target, Object.fromEntries(fields.map((field) => [field, source[field]])) as Partial<Row>)
}
