import type { RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { noteRuntimeHistoryControl, runtimeHistoryAppliedSeq } from '../../runtime/history/historyScans.ts'
import { ports, type ThreadHostSession } from '../ports.ts'
import { isItemEvent } from '../../state/conversation/items/applyItemEvent.ts'
import { drainMarksOf, type DrainMarks } from './RuntimeEventQueue.ts'

/*
 * Up to which message of its host each thread was brought. History readers compare with it: a change must be neither
 * lost nor applied twice.
 */

/** Threads of which the last host message was applied only in part; the rest still waits. */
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
    // Scans count by the numbers of the event socket; what came another way can't be placed among them.
    note(space === 'loopback' ? sequence : null)
  }
}

/**
 * The rest of a message that was applied in part will not come from the queue any more. Whoever asks the host for the
 * changes since would get that message whole, and its beginning twice: the history has to be read anew.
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

/** Whether the loaded history was read after this message, so that the message brings nothing new. */
export function historyIncludesSequence(threadId: string, sequence: number): boolean {
  const authority = ports.historyResumeProvider?.resumeAuthority(threadId)
  const applied = authority === undefined ? undefined : runtimeHistoryAppliedSeq(threadId, authority)
  return applied !== undefined && applied >= sequence
}

/** Events that add to the transcript. The others state how things are, and may be applied twice. */
export function isBulkRuntimeEvent(event: RuntimeEvent): boolean {
  return isItemEvent(event) || event.type === 'error' || event.type === 'warning'
}

function hostOf(threads: readonly Thread[], threadId: string): ThreadHostSession | undefined {
  const thread = threads.find(({ id }) => id === threadId)
  return thread && ports.hostSessionOf(thread)
}
