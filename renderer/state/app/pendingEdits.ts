import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { withFields } from './recordKeys.ts'

/*
 * What the user changed in a host's row is shown at once and sent afterwards. Until the host has caught up, each row
 * that comes from it gets the changes laid over it again.
 */

/** The changes of one row that its host hasn't confirmed yet. */
export type PendingEdits<Row extends object> = {
  /** Tells the record from a later one of the same row. */
  id: number
  /** The host's row as last seen; at first, as it was before the first change. */
  base: Row
  patch: Partial<Row>
  /** Of the latest change, counted from 1. */
  revision: number
  /** Of the latest change that the host took, and when it did. */
  confirmedRevision: number
  confirmedAt: number
  /** The latest change when the host's row last looked as the user wants it. */
  observedMatchRevision: number
  /** How often the host's row came with another value for a field than before. */
  fieldObservations: Readonly<Record<string, number>>
  /** The latest change of each field. */
  fieldRevisions: Readonly<Record<string, number>>
  /** Times that the host sets itself: ours are never quite the same. */
  serverGeneratedFields: readonly string[]
}

/** Longer than any list of a host is on its way. */
export const LONGEST_LIST_READ_MS = 60_000

let lastId = 0

/** `row` as it was before the change. */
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

/** After the host took a change; none when its row has shown it already. `sent`: the record when the change was sent. */
export function confirmEdit<Row extends object>(
  edits: PendingEdits<Row>,
  patch: Partial<Row>,
  revision: number,
  sent: PendingEdits<Row>,
): PendingEdits<Row> | undefined {
  if (edits.observedMatchRevision === edits.revision && revision === edits.revision) return undefined
  // A row that came meanwhile with another value is newer than this edit, or older: the next one tells.
  const isUndisputed = (field: string) => edits.fieldObservations[field] === sent.fieldObservations[field]
  const taken = Object.fromEntries(Object.entries(patch).filter(([field]) => isUndisputed(field)))
  return {
    ...edits,
    base: withFields(edits.base, taken as Partial<Row>),
    confirmedRevision: revision,
    confirmedAt: Date.now(),
  }
}

/** Takes a change back, but only the `fields` that no later change has set again. */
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

/** The row to store when a host sends one: its own, with the user's latest changes; and what is pending from then on. */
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
  // Somebody may have changed the row again elsewhere before it ever came as it is here.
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

/** The target, with the fields that a patch names taken from the source. */
export function pickPatchedFields<Row extends object>(target: Row, source: Row, patch: Partial<Row>): Row {
  const fields = Object.keys(patch) as (keyof Row)[]
  return withFields(target, Object.fromEntries(fields.map((field) => [field, source[field]])) as Partial<Row>)
}
