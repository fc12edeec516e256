export type RowMeasurement = Readonly<{
  /** The id of the timeline entry. */
  key: string
  index: number
  /** Height in pixels. */
  size: number
}>

type Entry = { signature: string; measurements: readonly RowMeasurement[]; bytes: number }

const MAX_ROWS_OF_THREAD = 1024
const MAX_THREADS = 64
const MAX_ROWS = 16_384
const MAX_BYTES = 4 * 1024 * 1024
const BYTES_OF_ROW = 64

/** The row heights of each thread, keyed by thread id, oldest entry first. */
const entries = new Map<string, Entry>()
const totals = { rows: 0, bytes: 0 }
const none: readonly RowMeasurement[] = Object.freeze([])

/**
 * Stores the heights of a thread's rows, so that the thread opens without jumps. `signature` identifies the
 * layout in which they were measured.
 */
export function writeRowMeasurements(
  threadId: string,
  signature: string,
  measurements: readonly RowMeasurement[],
): void {
  forgetRowMeasurements(threadId)
  const keyLength = measurements.reduce((length, { key }) => length + key.length, 0)
  const bytes = 2 * (threadId.length + signature.length + keyLength) + BYTES_OF_ROW * measurements.length
  const isWorthKeeping = signature !== '' && measurements.length > 0
  if (!isWorthKeeping || measurements.length > MAX_ROWS_OF_THREAD || bytes > MAX_BYTES) return

  const copy = measurements.map(({ key, index, size }) => Object.freeze({ key, index, size }))
  entries.set(threadId, { signature, measurements: Object.freeze(copy), bytes })
  totals.rows += copy.length
  totals.bytes += bytes
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_THREADS && totals.rows <= MAX_ROWS && totals.bytes <= MAX_BYTES) return
    forgetRowMeasurements(oldest)
  }
}

export function readRowMeasurements(threadId: string, signature: string): readonly RowMeasurement[] {
  const entry = entries.get(threadId)
  return entry?.signature === signature ? entry.measurements : none
}

export function forgetRowMeasurements(threadId: string): void {
  const entry = entries.get(threadId)
  if (!entry) return
  entries.delete(threadId)
  totals.rows -= entry.measurements.length
  totals.bytes -= entry.bytes
}
