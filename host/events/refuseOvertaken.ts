import type { AsSeen } from '../../renderer/contracts/records/asSeen.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import type { PublishedEvent } from './eventHub.ts'

/**
 * Refuses what was asked for by an older state of these threads than the host's: a phone may reach it minutes after the press, and
 * another device has written there since. Clients of earlier versions don't say what they saw.
 */
export function refuseOvertaken(
  { events }: HostContext,
  asSeen: AsSeen | undefined,
  threadIds: readonly string[],
): void {
  if (!asSeen) return
  // The numbers begin anew with each run of the host. Of the time before, nobody was connected to hear of more.
  const since = events.since(asSeen.epoch === events.epoch ? asSeen.seq : 0)
  const isOvertaken =
    !since || since.some(({ event }) => writtenIn(event).some((id) => threadIds.includes(id)))
  if (!isOvertaken) return
  const message =
    'Somebody has written there since you pressed, so nothing was changed. Look at it, then try again.'
  throw new HostError(409, 'overtaken', message)
}

/** The threads in which an event brings a message of the user. */
function writtenIn(event: PublishedEvent): string[] {
  if (event.type !== 'thread-runtime-events-multi') return []
  return event.batches.flatMap(({ threadId, events }) =>
    events.some((one) => one.type === 'item.started' && one.itemType === 'user_message' && !one.parentItemId)
      ? threadId
      : [],
  )
}
