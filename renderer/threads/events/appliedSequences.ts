import type { RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { noteRuntimeHistoryControl, runtimeHistoryAppliedSeq } from '../../runtime/history/historyScans.ts'
import { ports, type ThreadHostSession } from '../ports.ts'
import { isItemEvent } from '../../state/conversation/items/applyItemEvent.ts'
import { drainMarksOf, type DrainMarks } from './RuntimeEventQueue.ts'

/*
 * Tracks the newest host message whose events were applied, for each thread. Code that reads histories
 * compares with it, so that no change is lost or applied twice.
 */

/** Threads whose last host message was applied only in part. The rest is still queued. */
const partlyApplied = new Set<string>()

export function noteAppliedBatches(batches: readonly RuntimeEventBatch[], threads: readonly Thread[]): void {
  for (const batch of batches) {
    const marks = drainMarksOf(batch)
    if (!marks) continue
    if (marks.isSplit) partlyApplied.add(batch.threadId)
    else partlyApplied.delete(batch.threadId)
    noteAppliedMessages(batch, marks, threads)
  }
}

export function noteAppliedMessages(
  { threadId, events }: RuntimeEventBatch,
  { sequences, hasUnsequenced, transcriptComplete }: Omit<DrainMarks, 'isSplit'>,
  threads: readonly Thread[],
): void {
  const host = hostOf(threads, threadId)
  const containsBulk = events.some(isBulkRuntimeEvent)
  const note = (sequence: number | null) => {
    const authority = ports.historyResumeProvider?.resumeAuthority(threadId)
    if (!authority) return
    noteRuntimeHistoryControl(threadId, authority, sequence, {
      completeTranscript: transcriptComplete,
      containsBulk,
    })
  }
  if (hasUnsequenced) return note(null)
  for (const [space, sequence] of Object.entries(sequences) as [EventSpace, number][]) {
    host?.session.recordApplied(sequence, [host.hostId], space)
    // Only the numbers of the host's own socket (`loopback`) can be compared with those of its histories.
    // Don't store any other numbers.
    note(space === 'loopback' ? sequence : null)
  }
}

/**
 * Call when the rest of a partly applied host message is dropped from the queue. A read of only the changes
 * would then return the whole message, and its beginning would be applied twice. This forces a full read of
 * the history instead.
 */
export function abandonPartlyAppliedMessage(threadId: string): void {
  if (!partlyApplied.delete(threadId)) return
  const authority = ports.historyResumeProvider?.resumeAuthority(threadId)
  if (!authority) return
  noteRuntimeHistoryControl(threadId, authority, null, { completeTranscript: false, containsBulk: true })
}

export function currentThreadSequence(threads: readonly Thread[], threadId: string): number | undefined {
  const host = hostOf(threads, threadId)
  return host?.session.threadSequence(host.hostId)
}

/** Whether the thread's loaded history already contains this message. */
export function historyIncludesSequence(threadId: string, sequence: number): boolean {
  const authority = ports.historyResumeProvider?.resumeAuthority(threadId)
  const applied = authority === undefined ? undefined : runtimeHistoryAppliedSeq(threadId, authority)
  return applied !== undefined && applied >= sequence
}

/**
 * Whether the event adds to the transcript. All other events describe a state, and are safe to apply twice.
 */
export function isBulkRuntimeEvent(event: RuntimeEvent): boolean {
  return isItemEvent(event) || event.type === 'error' || event.type === 'warning'
}

function hostOf(threads: readonly Thread[], threadId: string): ThreadHostSession | undefined {
  const thread = threads.find(({ id }) => id === threadId)
  return thread && ports.hostSessionOf(thread)
}
