import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Histories } from '../history/histories.ts'
import type { LaunchInput, UndeliveredMessage } from './launchInput.ts'

export const NOT_SENT = 'Quorvane stopped before the agent got your message.'

/**
 * Marks a message as unsent, with the reason. Clients show both beside the message. `isOnlyContext`: agents only
 * got the message with the earlier conversation, so later agents must not take it for a request either.
 */
type UnsentPayload = { isUnsent: boolean; unsentReason?: string | undefined; isOnlyContext?: true }

/**
 * Keeps track of the messages that no agent has received yet. Each change returns events, which the caller
 * must record in the same transaction.
 */
export function createUndeliveredMessages({ states }: Pick<Histories, 'states'>) {
  const read = (threadId: string) => states.read(threadId).unheard ?? []
  const write = (threadId: string, messages: UndeliveredMessage[]) =>
    states.write(threadId, { unheard: messages.length > 0 ? messages : undefined })
  const mark = (threadId: string, messages: UndeliveredMessage[], payload: UnsentPayload): RuntimeEvent[] =>
    messages.map(({ itemId }) => ({ type: 'item.updated', threadId, itemId, payload }))

  return {
    all: read,
    /**
     * Adds messages that weren't sent, for instance to a copy of their conversation, where they can be sent
     * as well. The reason why they weren't sent is dropped, since it may not apply there.
     */
    adopt(threadId: string, messages: UndeliveredMessage[]): RuntimeEvent[] {
      if (messages.length === 0) return []
      write(threadId, [...read(threadId), ...messages.map(givenUp)])
      return mark(threadId, messages, { isUnsent: true, unsentReason: undefined })
    },

    find: (threadId: string, itemId: string | undefined) =>
      itemId === undefined ? undefined : read(threadId).find((message) => message.itemId === itemId),

    /**
     * Stores a message that is about to be sent to an agent. It counts as undelivered until `markDelivered`.
     * Gives up an earlier one that is still pending, because the user has replaced the agent it was for.
     */
    add(threadId: string, itemId: string, input: LaunchInput): RuntimeEvent[] {
      const [earlier, others] = partition(read(threadId), (message) => message.itemId === itemId)
      const lost = others.filter((message) => !isGivenUp(message))
      write(threadId, [...others.map(givenUp), { itemId, input }])
      const sent = mark(threadId, earlier.filter(isGivenUp), { isUnsent: false })
      return [...sent, ...mark(threadId, lost, { isUnsent: true })]
    },

    /**
     * Call when the agent gets the pending message. `withTranscript`: the agent also gets the conversation so
     * far, which contains all earlier unsent messages, so these count as delivered, too.
     */
    markDelivered(threadId: string, { withTranscript }: { withTranscript: boolean }): RuntimeEvent[] {
      const messages = read(threadId)
      if (messages.length === 0) return []
      const [late, delivered] = partition(messages, isGivenUp)
      if (delivered.length > 0 || withTranscript) write(threadId, withTranscript ? [] : late)
      return withTranscript ? mark(threadId, late, { isUnsent: false, isOnlyContext: true }) : []
    },

    giveUp(threadId: string, unsentReason?: string): RuntimeEvent[] {
      const messages = read(threadId)
      const lost = messages.filter((message) => !isGivenUp(message))
      if (lost.length === 0) return []
      write(threadId, messages.map(givenUp))
      return mark(threadId, lost, { isUnsent: true, ...(unsentReason && { unsentReason }) })
    },
  }
}

const givenUp = (message: UndeliveredMessage): UndeliveredMessage => ({ ...message, isGivenUp: true })
const isGivenUp = (message: UndeliveredMessage) => message.isGivenUp === true

function partition<T>(list: readonly T[], test: (one: T) => boolean): [T[], T[]] {
  return [list.filter(test), list.filter((one) => !test(one))]
}
