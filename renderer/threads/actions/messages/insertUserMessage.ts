import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { segmentsToMessageContent } from '../../../runtime/values/segments.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/**
 * Delivery state of a message that this client has sent. Undefined for messages that the host has reported,
 * and for the first message of a session unless that has failed.
 */
export type ClientInputDelivery = 'pending' | 'accepted' | 'uncertain' | 'failed'

/**
 * Returns an id for a new message. The host stores the message with the same id, so that its copy replaces
 * the client's.
 */
export function newUserMessageId(): string {
  return `user-${crypto.randomUUID()}`
}

/** The payload of a message that is shown before the host reports it. Only this client uses `delivery`. */
export function userMessagePayload(
  { config }: Thread,
  prompt: string,
  segments: readonly PromptSegment[] | undefined,
  sent: { questionAnswer?: QuestionAnswerRecord | undefined; delivery?: ClientInputDelivery } = {},
): RuntimeItem['payload'] {
  const { questionAnswer, delivery } = sent
  return {
    content: segmentsToMessageContent(prompt, segments),
    ...(questionAnswer && { questionAnswer }),
    ...(config.model.trim() && { model: config.model }),
    ...(delivery && { clientInputDelivery: delivery }),
  }
}

/** Adds a completed item to the end of a timeline. */
export function insertItem(
  threadId: string,
  itemId: string,
  itemType: RuntimeItem['type'],
  payload: RuntimeItem['payload'],
): void {
  useAppStore.getState().applyRuntimeEvents(threadId, [
    { type: 'item.started', threadId, itemId, itemType, payload },
    { type: 'item.completed', threadId, itemId },
  ])
}
