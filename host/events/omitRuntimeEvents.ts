import type { PublishedEvent, SentEvent } from './eventHub.ts'

/**
 * The frame of an event for a window that follows only some threads. The event keeps its number, since a missing
 * number would look like a loss; the threads whose runtime was left out are named instead.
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
