import type { PublishedEvent, SentEvent } from './eventHub.ts'

/** An event without content, in place of one for another device. */
const NOTHING: PublishedEvent = { type: 'thread-runtime-events-multi', batches: [] }

/**
 * Returns the frame that sends an event to a window on this device. Leaves out what agents do in threads that
 * the window doesn't follow, and lists these threads instead. An event with nothing left is still sent, because
 * clients treat a gap in the event numbers as a loss.
 */
export function frameForInterests(
  sent: SentEvent,
  interests: ReadonlySet<string> | undefined,
  device: string,
): string {
  const { seq, event, frame, onlyFor = device } = sent
  if (onlyFor !== device) return JSON.stringify({ type: 'event', seq, event: NOTHING })
  if (!interests || event.type !== 'thread-runtime-events-multi') return frame
  const wanted = event.batches.filter((batch) => interests.has(batch.threadId))
  if (wanted.length === event.batches.length) return frame
  const omitted = event.batches
    .filter((batch) => !interests.has(batch.threadId))
    .map((batch) => batch.threadId)
  const rest: PublishedEvent = { type: event.type, batches: wanted }
  return JSON.stringify({ type: 'event', seq, event: rest, omittedRuntimeThreadIds: [...new Set(omitted)] })
}
