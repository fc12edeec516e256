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
import { createUnheardMessages } from './unheardMessages.ts'

type Parts = Pick<ThreadParts, 'host' | 'histories' | 'feed' | 'followUps'> & { activity: ActivityLog }

/** Messages of users in the histories of their threads, where each stands before an agent gets it. */
export function createMessageRecord({ host, histories, feed, followUps, activity }: Parts) {
  const { catalog, store } = host
  const unheard = createUnheardMessages(histories)

  /** What agents reported before is stored by itself: it must not be undone with a write that fails. */
  function inOneWrite<T>(write: () => T): T {
    feed.flush()
    return store.transaction(write)
  }

  /** A client that isn't sure whether a message arrived sends it again, perhaps on another road. */
  function isKnown(threadId: string, { userMessageItemId: itemId }: LaunchInput): boolean {
    if (itemId === undefined) return false
    return histories.items.get(threadId, itemId) !== undefined || followUps.holds(threadId, itemId)
  }

  /** Copies of conversations that earlier versions made know of an unsent message only what the history shows. */
  function recall(threadId: string, { userMessageItemId: itemId, config }: LaunchInput) {
    const shown = itemId === undefined ? undefined : histories.items.get(threadId, itemId)?.item
    if (shown?.payload.isUnsent !== true) return undefined
    const segments = toSegments(shown.payload.content as MessageContentPart[] | undefined)
    unheard.adopt(threadId, [
      ...unheard.all(threadId),
      { itemId: shown.id, input: { prompt: '', segments, config } },
    ])
    return unheard.find(threadId, itemId)
  }

  return {
    inOneWrite,
    isKnown,
    /** The message is in the history before anyone hears that it was taken. */
    add(threadId: string, input: LaunchInput, { isHeard = false } = {}): void {
      feed.recordNow(threadId, switchMarkers(histories, threadId, input))
      const content = toMessageContent(input)
      if (content.length === 0) return
      const itemId = input.userMessageItemId ?? `user-${randomUUID()}`
      const wait = () => isHeard || feed.recordNow(threadId, unheard.add(threadId, itemId, input))
      if (histories.items.get(threadId, itemId)) {
        if (unheard.find(threadId, itemId)) wait()
        return
      }
      const { questionAnswer, config } = input
      const payload = { content, ...(questionAnswer && { questionAnswer }), model: config.model }
      const events: RuntimeEvent[] = [
        { type: 'item.started', threadId, itemId, itemType: 'user_message', payload },
        { type: 'item.completed', threadId, itemId },
      ]
      feed.recordNow(threadId, events)
      wait()
      const provider = catalog.thread(threadId)?.agentKind ?? ''
      const { segments } = input
      // The user may be on holiday while schedules go on.
      if (!isRunMessage(itemId))
        activity.notePrompt({ threadId, provider, config, segments, isAnswer: Boolean(questionAnswer) })
      // Read in the middle of a turn it changes nothing: the agent may have gone on in another mode since it was written.
      if (isHeard) return
      // The next message goes to the same model, from whatever window.
      if (!threadConfigsEqual(catalog.thread(threadId)?.config, config)) feed.updateNow(threadId, { config })
    },
    /** One that no agent got goes out as it was written. Whatever else is known was sent before. */
    toLaunch(threadId: string, asked: LaunchInput, hasAgent: boolean): LaunchInput {
      const waiting = unheard.find(threadId, asked.userMessageItemId) ?? recall(threadId, asked)
      if (waiting && (waiting.isGivenUp || !hasAgent)) {
        return { ...waiting.input, userMessageItemId: waiting.itemId, config: asked.config }
      }
      return isKnown(threadId, asked) ? { ...asked, prompt: '', segments: [] } : asked
    },
    heard: (threadId: string, withTranscript: boolean): void =>
      writeIfRoom(() =>
        inOneWrite(() => feed.recordNow(threadId, unheard.hear(threadId, { withTranscript }))),
      ),
    /** No agent will get what is on its way. */
    giveUp: (threadId: string, reason?: string): void =>
      writeIfRoom(() => inOneWrite(() => feed.recordNow(threadId, unheard.giveUp(threadId, reason)))),
  }
}
