import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import type { RuntimeItem } from '../items/types.ts'
import { isToolLikeItem } from './itemPlaces.ts'
import type { ReplyForm } from './replyForms.ts'

export type AssistantMessagePayload = RuntimePayload & {
  content: MessageContentPart[]
  /** Whether the content is the final text, regardless of what was streamed. */
  displayAuthoritative?: boolean
  replyForm?: ReplyForm
}
export type UserMessagePayload = RuntimePayload & {
  content: MessageContentPart[]
  questionAnswer?: QuestionAnswerRecord
}

type PayloadOf<T extends string> = T extends 'assistant_message'
  ? AssistantMessagePayload
  : T extends 'user_message'
    ? UserMessagePayload
    : RuntimePayload

/** Returns the item's payload if the item has that type. The content of a message is always a list. */
export function itemPayloadOfType<T extends string>(
  item: RuntimeItem | undefined,
  type: T,
): PayloadOf<T> | undefined {
  if (item?.type !== type || !isRecord(item.payload)) return undefined
  const isMessage = type === 'assistant_message' || type === 'user_message'
  const payload = isMessage && !Array.isArray(item.payload.content) ? withContent(item.payload) : item.payload
  return payload as PayloadOf<T>
}

const withEmptyContent = new WeakMap<RuntimePayload, RuntimePayload>()

/**
 * Returns a copy of the payload with an empty `content`. The same payload always gets the same copy, so that
 * callers who compare copies by identity see no change.
 */
function withContent(payload: RuntimePayload): RuntimePayload {
  let copy = withEmptyContent.get(payload)
  if (!copy) withEmptyContent.set(payload, (copy = { ...payload, content: [] }))
  return copy
}

export function toolPayloadOf(item: RuntimeItem | undefined): RuntimePayload | undefined {
  return item && isToolLikeItem(item) ? item.payload : undefined
}
