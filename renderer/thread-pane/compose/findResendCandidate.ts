/*
 * Decides whether the last message can be sent again, by walking a thread's items from newest to
 * oldest. Each top-level item either counts as a sign that the agent has begun to answer, which
 * ends the search, or is passed over until a user message turns up. That message's content is then
 * rebuilt into a draft, from which the prompt text and segments are taken.
 */
import { pickedElementSegments } from '../../composer/attachments/pickedElementSegments.ts'
import type { MessageContentPart, PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { attachmentSegments } from '../../state/drafts/draftAttachments.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { buildDraftFromUserContent } from '../../timeline/revert/buildDraftFromUserContent.ts'

export type ResendCandidate =
  | { kind: 'resend'; prompt: string; segments: PromptSegment[] }
  | { kind: 'unavailable' }

/**
 * Returns the user's last message, or `unavailable` if the agent has already begun to answer it. Undefined if
 * the items contain neither a message nor an answer.
 */
export function findResendCandidate(
  ids: readonly string[] = [],
  items: Readonly<Record<string, RuntimeItem>> = {},
): ResendCandidate | undefined {
  for (const id of ids.toReversed()) {
    const item = items[id]
    // Ids without an item and items nested under a parent say nothing about the main conversation,
    // so they neither end the search nor count as a reply.
    if (!item || item.parentItemId) continue
    if (item.type !== 'user_message') {
      if (itemCountsAsReply(item)) return { kind: 'unavailable' }
    } else if (!item.payload.turnIndependent) {
      const draft = buildDraftFromUserContent(contentOf(item), [])
      const { attachments } = draft
      // The prompt is built from these segments alone. The other attachment segments are added to
      // the result later, so a message whose segments give no text is `unavailable` even if it has
      // attachments.
      const segments = [...pickedElementSegments(attachments, 'gui'), ...draft.segments]
      const prompt = segmentsToPromptText(segments)
      return prompt
        ? { kind: 'resend', prompt, segments: [...attachmentSegments(attachments), ...segments] }
        : { kind: 'unavailable' }
    }
  }
  return undefined
}

const NEVER_A_REPLY: ReadonlySet<string> = new Set([
  'error',
  'model_switch',
  'provider_handoff',
  'pending_request',
])

/**
 * The order matters: excluded types are rejected before the streams are looked at, so an error
 * with streamed text still isn't a reply. Unlisted types count as one.
 */
export function itemCountsAsReply(item: RuntimeItem): boolean {
  const { type, payload, streams, detailsDeferred } = item
  if (NEVER_A_REPLY.has(type)) return false
  if (detailsDeferred || Object.values(streams).some(isFilled)) return true
  switch (type) {
    case 'goal':
      // A payload of `{ action: 'cleared', providerThreadId }` is no reply, but one more key makes
      // it one.
      return (
        payload.action !== 'cleared' ||
        Object.keys(payload).some((key) => key !== 'action' && key !== 'providerThreadId')
      )
    case 'assistant_message':
      return contentOf(item).some((part) => part.kind !== 'text' || isFilled(part.text))
    case 'reasoning':
      return isFilled(payload.summary)
    default:
      return true
  }
}

export const contentOf = ({ payload }: RuntimeItem): MessageContentPart[] =>
  Array.isArray(payload.content) ? (payload.content as MessageContentPart[]) : []

const isFilled = (text: unknown) => typeof text === 'string' && text.trim() !== ''
