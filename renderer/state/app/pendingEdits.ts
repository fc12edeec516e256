import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { withFields } from './recordKeys.ts'

/*
 * Optimistic updates of rows (records such as threads) that a host stores. The user's changes are shown at
 * once and sent afterwards. Until the host has saved them, they are applied again to every row that it sends.
 */

/** The changes to one row that its host hasn't confirmed yet. */
export type PendingEdits<Row extends object> = {
  /** Identifies this set of changes, because there may be a later one for the same row. */
  id: number
  /** The host's row as last received. Initially, the row as it was before the first change. */
  base: Row
  patch: Partial<Row>
  /** Revision of the latest change, counted from 1. */
  revision: number
  /** Revision of the latest change that the host has confirmed, and when it did. */
  confirmedRevision: number
  confirmedAt: number
  /**
   * The host has already sent a record with all changes up to this revision, perhaps before it confirmed
   * them.
   */
  observedMatchRevision: number
  /**
   * How often the host has sent a new value for each field. Shows whether one has arrived since a change was
   * sent.
   */
  fieldObservations: Readonly<Record<string, number>>
  /** Revision of the latest change of each field. */
  fieldRevisions: Readonly<Record<string, number>>
  /**
   * Fields with timestamps that the host sets itself. They always differ slightly from the client's, so they
   * aren't compared.
   */
  serverGeneratedFields: readonly string[]
}

/**
 * The longest time that reading a list from a host takes. A record that arrives within this time after a
 * change was saved may still contain the old value.
 */
export const LONGEST_LIST_READ_MS = 60_000

let lastId = 0

/**
 * Adds a change by the user to those that the host hasn't confirmed. `row` is the thread or project as it was
 * before the change.
 */
export function addEdit<Row extends object>(
  held: PendingEdits<Row> | undefined,
  row: Row,
  patch: Partial<Row>,
  serverGeneratedFields: readonly string[] = [],
): PendingEdits<Row> {
  const edits = held ?? newEdits(row)
  const revision = edits.revision + 1
  return {
    ...edits,
    revision,
    patch: { ...edits.patch, ...patch },
    fieldRevisions: {
      ...edits.fieldRevisions,
      ...Object.fromEntries(Object.keys(patch).map((field) => [field, revision])),
    },
    serverGeneratedFields: [...new Set([...edits.serverGeneratedFields, ...serverGeneratedFields])],
  }
}

function newEdits<Row extends object>(base: Row): PendingEdits<Row> {
  return {
    id: ++lastId,
    base,
    patch: {},
    revision: 0,
    confirmedRevision: 0,
    confirmedAt: 0,
    observedMatchRevision: 0,
    fieldObservations: {},
    fieldRevisions: {},
    serverGeneratedFields: [],
  }
}

/**
 * Call this when the host has confirmed a change. `sent` is a copy of the pending changes, made when the
 * change was sent. Returns undefined if no changes are pending any more, because the host has already sent a
 * record that contains them.
 */
export function confirmEdit<Row extends object>(
  edits: PendingEdits<Row>,
  patch: Partial<Row>,
  revision: number,
  sent: PendingEdits<Row>,
): PendingEdits<Row> | undefined {
  if (edits.observedMatchRevision === edits.revision && revision === edits.revision) return undefined
  // If the host has sent another value for a field since this change was sent, either of the two may be the
  // newer one. Skip such a field, because the next record from the host will contain the right value.
  const isUndisputed = (field: string) => edits.fieldObservations[field] === sent.fieldObservations[field]
  const taken = Object.fromEntries(Object.entries(patch).filter(([field]) => isUndisputed(field)))
  return {
    ...edits,
    base: withFields(edits.base, taken as Partial<Row>),
    confirmedRevision: revision,
    confirmedAt: Date.now(),
  }
}

/**
 * Undoes a change, except for fields that a later change has set again. Returns the names of the undone
 * fields in `fields`.
 */
export function withdrawEdit<Row extends object>(
  edits: PendingEdits<Row>,
  patch: Partial<Row>,
  revision: number,
): { edits: PendingEdits<Row> | undefined; fields: string[]; row: Row } {
  const fields = Object.keys(patch).filter((field) => edits.fieldRevisions[field] === revision)
  const without = <Value extends object>(record: Value) =>
    Object.fromEntries(Object.entries(record).filter(([field]) => !fields.includes(field)))
  const fieldRevisions = without(edits.fieldRevisions) as Record<string, number>
  const left = without(edits.patch) as Partial<Row>
  return {
    edits: Object.keys(fieldRevisions).length > 0 ? { ...edits, patch: left, fieldRevisions } : undefined,
    fields,
    row: withFields(edits.base, left),
  }
}

/**
 * Applies the user's pending changes to a record (such as a thread) that the host has sent. Returns the
 * record to store and the changes that are still pending.
 */
export function overlayOptimisticPatch<Row extends object>(
  edits: PendingEdits<Row> | undefined,
  incoming: Row,
): { row: Row; edits: PendingEdits<Row> | undefined } {
  if (!edits) return { row: incoming, edits }
  const { base, patch, revision, serverGeneratedFields } = edits
  const fields = Object.keys(patch) as (keyof Row & string)[]
  const isMatch = fields.every(
    (field) => serverGeneratedFields.includes(field) || isSameData(incoming[field], patch[field]),
  )
  const isConfirmed = edits.confirmedRevision >= Math.max(0, ...Object.values(edits.fieldRevisions))
  // Whether the host has certainly read this record after it saved the user's change. If the record still has
  // another value, another client has changed it since.
  const isNewer = Date.now() - edits.confirmedAt > LONGEST_LIST_READ_MS
  if (isConfirmed && (isMatch || isNewer)) return { row: incoming, edits: undefined }
  const observed = fields.filter((field) => !isSameData(base[field], incoming[field]))
  return {
    row: withFields(incoming, patch),
    edits: withFields(edits, {
      base: isSameData(base, incoming) ? base : incoming,
      ...(isMatch && { observedMatchRevision: revision }),
      ...(observed.length > 0 && {
        fieldObservations: {
          ...edits.fieldObservations,
          ...Object.fromEntries(observed.map((field) => [field, (edits.fieldObservations[field] ?? 0) + 1])),
        },
      }),
    }),
  }
}

/** Returns the target with the fields named in the patch copied from the source. */
export function pickPatchedFields<Row extends object>(target: Row, source: Row, patch: Partial<Row>): Row {
  const fields = Object.keys(patch) as (keyof Row)[]
  return withFields(target, Object.fromEntries(fields.map((field) => [field, source[field]])) as Partial<Row>)
}
