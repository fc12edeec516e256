import { getRuntimeHistoryState, type HistoryGeneration } from './runtimeHistoryState.ts'

/*
 * Tracks up to which event a thread's history is known to be complete, so that a later read can ask its host
 * for the changes only. A scan runs while a page is being read and records the events that arrive meanwhile.
 * It is valid only for the authority (the host session) it was started with.
 */

interface Coverage {
  readonly authority: string
  /** The loaded history contains every event up to this number. */
  appliedSeq: number
  /**
   * The last event that this window has applied. If `coverageLost` is set, earlier events that add to the
   * conversation may be missing.
   */
  controlSeq: number
  coverageLost: boolean
  unsafe: boolean
}

export interface CompletedHistoryScan extends Coverage {
  /** The host's cursor from which it can list later changes. */
  readonly cursor: string
  readonly boundary: HistoryGeneration
}

export interface RunningHistoryScan {
  finish(cursor: string | null | undefined, sequence: number): void
  cancel(): void
}

const MAX_COMPLETED = 256

const running = new Map<string, Coverage>()
/** The last complete read of each thread's history, with the oldest first. */
const completed = new Map<string, CompletedHistoryScan>()

export function beginRuntimeHistoryScan(threadId: string, authority: string): RunningHistoryScan {
  const scan: Coverage = { authority, appliedSeq: 0, controlSeq: 0, coverageLost: false, unsafe: false }
  running.set(threadId, scan)
  const end = () => running.get(threadId) === scan && running.delete(threadId)
  return {
    cancel: end,
    finish(cursor, sequence) {
      if (!end()) return
      completed.delete(threadId)
      if (!cursor) return
      completed.set(threadId, {
        ...scan,
        cursor,
        boundary: getRuntimeHistoryState(threadId).generation,
        appliedSeq: Math.max(sequence, scan.appliedSeq),
        controlSeq: Math.max(sequence, scan.controlSeq),
      })
      for (const oldest of completed.keys()) {
        if (completed.size <= MAX_COMPLETED) break
        completed.delete(oldest)
      }
    },
  }
}

/**
 * Records that this window has applied a thread's events up to `sequence`. Without that number, it is unknown
 * whether a later read includes them, so the whole history then has to be read again. The same applies to
 * events that add to the conversation (`containsBulk`) if earlier events may be missing.
 */
export function noteRuntimeHistoryControl(
  threadId: string,
  authority: string,
  sequence: number | null | undefined,
  { completeTranscript, containsBulk }: { completeTranscript: boolean; containsBulk: boolean },
): void {
  for (const scan of [running.get(threadId), completed.get(threadId)]) {
    if (scan?.authority !== authority) continue
    if (sequence == null) {
      scan.unsafe = true
      continue
    }
    scan.controlSeq = Math.max(scan.controlSeq, sequence)
    if (!completeTranscript) scan.coverageLost = true
    if (!scan.coverageLost) scan.appliedSeq = Math.max(scan.appliedSeq, sequence)
    else if (containsBulk) scan.unsafe = true
  }
}

/**
 * Notes that the loaded history may be incomplete. Call when events may have been missed, because this window
 * wasn't subscribed to the thread or the connection broke.
 */
export function markRuntimeHistoryCoverageLost(threadId: string): void {
  for (const scan of [running.get(threadId), completed.get(threadId)]) if (scan) scan.coverageLost = true
}

export function usableRuntimeHistoryScan(
  threadId: string,
  authority: string,
): CompletedHistoryScan | undefined {
  const scan = currentScan(threadId, authority)
  return scan?.unsafe ? undefined : scan
}

export function runtimeHistoryAppliedSeq(threadId: string, authority: string): number | undefined {
  return currentScan(threadId, authority)?.appliedSeq
}

/**
 * Call after applying the changes in a thread's history since `scan`, the last complete read. The next read
 * then only asks for changes after `cursor`. Returns false if a newer complete read has replaced `scan`, or
 * if the host has rewritten the history.
 */
export function advanceRuntimeHistoryScan(
  threadId: string,
  scan: CompletedHistoryScan,
  cursor: string,
  sequence: number,
): boolean {
  if (currentScan(threadId, scan.authority) !== scan) return false
  completed.set(threadId, {
    ...scan,
    cursor,
    appliedSeq: Math.max(scan.appliedSeq, sequence),
    controlSeq: Math.max(scan.controlSeq, sequence),
    coverageLost: false,
  })
  return true
}

export function forgetRuntimeHistoryScans(threadId: string): void {
  running.delete(threadId)
  completed.delete(threadId)
}

function currentScan(threadId: string, authority: string): CompletedHistoryScan | undefined {
  const scan = completed.get(threadId)
  const isCurrent =
    scan?.authority === authority && scan.boundary === getRuntimeHistoryState(threadId).generation
  return isCurrent ? scan : undefined
}
