import type { AsSeen } from '../../renderer/contracts/records/asSeen.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import type { PublishedEvent } from './eventHub.ts'

/**
 * Refuses a request if the user has written in one of these threads since the state that the client saw. A
 * phone's request may arrive minutes after the tap, and another device may have been used meanwhile. Older
 * clients don't send `asSeen` and aren't checked.
 */
export function refuseOvertaken(
  { events }: HostContext,
  asSeen: AsSeen | undefined,
  threadIds: readonly string[],
): void {
  if (!asSeen) return
  // Event numbers restart with each run of the host. If the client saw an earlier run, check all events of
  // this one. Those of the earlier run are no longer known.
  const since = events.since(asSeen.epoch === events.epoch ? asSeen.seq : 0)
  const isOvertaken =
    !since || since.some(({ event }) => writtenIn(event).some((id) => threadIds.includes(id)))
  if (!isOvertaken) return
  const message =
    'Somebody has written there since you pressed, so nothing was changed. Look at it, then try again.'
  throw new HostError(409, 'overtaken', message)
}

/** The threads to which the event adds a message from the user. */
function writtenIn(event: PublishedEvent): string[] {
  if (event.type !== 'thread-runtime-events-multi') return []
  return event.batches.flatMap(({ threadId, events }) =>
    events.some((one) => one.type === 'item.started' && one.itemType === 'user_message' && !one.parentItemId)
      ? threadId
      : [],
  )
}
