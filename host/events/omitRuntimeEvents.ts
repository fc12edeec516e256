import type { PublishedEvent, SentEvent } from './eventHub.ts'

/**
 * Returns an event's frame without the runtime events of threads that the window doesn't follow. The event is
 * still sent, because clients treat a gap in the event numbers as a loss. It lists the threads that were left
 * out.
 */
export function frameForInterests(sent: SentEvent, interests: ReadonlySet<string> | undefined): string {
  const { seq, event, frame } = sent
  if (!interests || event.type !== 'thread-runtime-events-multi') return frame
  const wanted = event.batches.filter((batch) => interests.has(batch.threadId))
  if (wanted.length === event.batches.length) return frame
  const omitted = event.batches
    .filter((batch) => !interests.has(batch.threadId))
    .map((batch) => batch.threadId)
  const rest: PublishedEvent = { type: event.type, batches: wanted }
  return JSON.stringify({ type: 'event', seq, event: rest, omittedRuntimeThreadIds: [...new Set(omitted)] })
}
