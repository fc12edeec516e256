import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { segmentsToMessageContent } from '../../../runtime/values/segments.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/** How far a message of this client got. Messages that the host reports have none. */
export type ClientInputDelivery = 'pending' | 'accepted' | 'uncertain' | 'failed'

/** Also the id under which the host keeps the message, so that its copy takes the place of ours. */
export function newUserMessageId(): string {
  return `user-${crypto.randomUUID()}`
}

/** A message as its timeline shows it before the host does. Hosts know nothing of `delivery`. */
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

/** Puts a whole item at the end of a timeline. */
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
