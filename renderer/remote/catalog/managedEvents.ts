import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { markOmittedRuntimeThreads, omittedRuntimeThreadsOf } from '../../runtime/omittedRuntimeThreads.ts'
import { supervisorEventThreadIds } from '../../runtime/values/supervisorEventThreadIds.ts'
import { sequenceResumeTracker } from '../../threads/events/getRuntimeEventPipeline.ts'
import { intakeSupervisorEvent } from '../../threads/events/intakeSupervisorEvent.ts'
import { managedRootHostSession, managedRowSequences } from './managedHost.ts'

/** Handles an event of the window's own back end. */
export function handleManagedHostEvent(
  event: unknown,
  sequence?: number,
  space: EventSpace = 'loopback',
): void {
  if (!isRecord(event)) return
  // Only events from the socket have numbers that can be compared with those in a thread's history. The
  // desktop shell numbers its events separately.
  if (sequence === undefined || space !== 'loopback') return intakeSupervisorEvent(event)
  const changesRow = event.type === 'thread-state' || event.type === 'thread-exited'
  managedRowSequences.recordApplied(sequence, changesRow ? supervisorEventThreadIds(event) : [])
  intakeSupervisorEvent(withoutKnownEvents(event, sequence), { runtimeSequence: sequence })
  managedRootHostSession.advanceResume(sequence)
}

/**
 * Forgets which events of the back end were applied. Call when the connection was replaced, since the event
 * numbering may start over.
 */
export function forgetManagedSequences(): void {
  managedRowSequences.clearApplied()
  managedRootHostSession.clearApplied()
  managedRootHostSession.clearResume()
  sequenceResumeTracker.onTransportGenerationChanged()
}

/**
 * Removes events that a thread's history already contains. A history can arrive before the socket has
 * delivered its last events.
 */
function withoutKnownEvents(event: Record<string, unknown>, sequence: number): object {
  if (!Array.isArray(event.batches)) return event
  const isNews = ({ threadId }: RuntimeEventBatch) =>
    (managedRootHostSession.threadSequence(threadId) ?? 0) < sequence
  const batches = (event.batches as RuntimeEventBatch[]).filter(isNews)
  return markOmittedRuntimeThreads({ ...event, batches }, omittedRuntimeThreadsOf(event))
}
