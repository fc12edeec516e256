import { randomUUID } from 'node:crypto'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { threadConfigsEqual } from '../../renderer/contracts/records/threads/threadConfigEquality.ts'
import type { ActivityLog } from '../profile/activityLog.ts'
import { isRunMessage } from '../schedules/runMessage.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { toMessageContent, toSegments } from './promptInput.ts'
import { switchMarkers } from './switchMarkers.ts'
import type { ThreadParts } from './threadParts.ts'
import type { LaunchInput } from './launchInput.ts'
import { createUndeliveredMessages } from './undeliveredMessages.ts'

type Parts = Pick<ThreadParts, 'host' | 'histories' | 'feed' | 'followUps'> & { activity: ActivityLog }

/** Records the users' messages in the histories of their threads, before an agent gets them. */
export function createMessageRecord({ host, histories, feed, followUps, activity }: Parts) {
  const { catalog, events: hub, store } = host
  const undelivered = createUndeliveredMessages(histories)

  /**
   * Runs a write in a transaction. Earlier events of agents are stored first, so that they
   * aren't rolled back if the write fails.
   */
  function inOneWrite<T>(write: () => T): T {
    feed.flush()
    return store.transaction(write)
  }

  /**
   * Whether the message has already arrived. A client that got no answer sends it again, perhaps through
   * another route.
   */
  function isKnown(threadId: string, { userMessageItemId: itemId }: LaunchInput): boolean {
    if (itemId === undefined) return false
    return histories.items.get(threadId, itemId) !== undefined || followUps.holds(threadId, itemId)
  }

  /**
   * Restores an unsent message from the text in the history. Forks that earlier versions created have no
   * other copy of it.
   */
  function recall(threadId: string, { userMessageItemId: itemId, config }: LaunchInput) {
    const shown = itemId === undefined ? undefined : histories.items.get(threadId, itemId)?.item
    if (shown?.payload.isUnsent !== true) return undefined
    const segments = toSegments(shown.payload.content as MessageContentPart[] | undefined)
    undelivered.adopt(threadId, [{ itemId: shown.id, input: { prompt: '', segments, config } }])
    return undelivered.find(threadId, itemId)
  }

  return {
    inOneWrite,
    isKnown,
    /**
     * Adds a message to the history. Runs before the client learns that the message was accepted.
     * `isDelivered`: the agent has already read it.
     */
    add(threadId: string, input: LaunchInput, { isDelivered = false } = {}): void {
      feed.recordNow(threadId, switchMarkers(histories, threadId, input))
      const content = toMessageContent(input)
      if (content.length === 0) return
      const itemId = input.userMessageItemId ?? `user-${randomUUID()}`
      const wait = () => isDelivered || feed.recordNow(threadId, undelivered.add(threadId, itemId, input))
      if (histories.items.get(threadId, itemId)) {
        if (undelivered.find(threadId, itemId)) wait()
        return
      }
      const { questionAnswer, config } = input
      const payload = { content, ...(questionAnswer && { questionAnswer }), model: config.model }
      const events: RuntimeEvent[] = [
        { type: 'item.started', threadId, itemId, itemType: 'user_message', payload },
        { type: 'item.completed', threadId, itemId },
      ]
      histories.states.write(threadId, { writtenAt: { epoch: hub.epoch, seq: hub.seq } })
      feed.recordNow(threadId, events)
      wait()
      const provider = catalog.thread(threadId)?.agentKind ?? ''
      const { segments } = input
      // Messages that the host sends by itself, for instance for a schedule, aren't activity of the user.
      if (!isRunMessage(itemId))
        activity.notePrompt({ threadId, provider, config, segments, isAnswer: Boolean(questionAnswer) })
      // If the message was sent during a turn, don't save its config as the thread's. The agent may have
      // changed its mode since the user wrote the message.
      if (isDelivered) return
      // Store the chosen model, so that the next message goes to the same one, from any window.
      if (!threadConfigsEqual(catalog.thread(threadId)?.config, config)) feed.updateNow(threadId, { config })
    },
    /**
     * Returns what to send to the agent when a client sends this message. If the host has stored the message,
     * but no agent has received it or is about to, that is the stored message. If an agent has it or will get
     * it, the prompt is empty, so that the agent doesn't get it twice.
     */
    toLaunch(threadId: string, asked: LaunchInput, hasAgent: boolean): LaunchInput {
      const waiting = undelivered.find(threadId, asked.userMessageItemId) ?? recall(threadId, asked)
      if (waiting && (waiting.isGivenUp || !hasAgent)) {
        return { ...waiting.input, userMessageItemId: waiting.itemId, config: asked.config }
      }
      return isKnown(threadId, asked) ? { ...asked, prompt: '', segments: [] } : asked
    },
    /** The message in the history that the next agent will get. */
    waitingItemId: (threadId: string): string | undefined =>
      undelivered.all(threadId).findLast(({ isGivenUp }) => !isGivenUp)?.itemId,
    markDelivered: (threadId: string, withTranscript: boolean): void =>
      writeIfRoom(() =>
        inOneWrite(() => feed.recordNow(threadId, undelivered.markDelivered(threadId, { withTranscript }))),
      ),
    /** Marks a message as unsent that the agent got, but dropped before reading it. */
    markDropped(threadId: string, { userMessageItemId: itemId, ...input }: LaunchInput): void {
      if (itemId === undefined) return
      writeIfRoom(() =>
        inOneWrite(() => feed.recordNow(threadId, undelivered.adopt(threadId, [{ itemId, input }]))),
      )
    },
    /** Marks the pending message as unsent. */
    giveUp: (threadId: string, reason?: string): void =>
      writeIfRoom(() => inOneWrite(() => feed.recordNow(threadId, undelivered.giveUp(threadId, reason)))),
  }
}

export type MessageRecord = ReturnType<typeof createMessageRecord>
