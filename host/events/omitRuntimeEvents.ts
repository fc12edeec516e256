import type { PublishedEvent, SentEvent } from './eventHub.ts'

/**
 * Returns the frame that sends an event to a window. Leaves out what agents do in threads that the window
 * doesn't follow, and lists these threads instead. An event with nothing left is still sent, because clients
 * treat a gap in the event numbers as a loss.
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
