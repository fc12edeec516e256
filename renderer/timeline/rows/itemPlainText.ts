/*
 * Reduces runtime items and message parts of any shape to plain text.
 */
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { proposedPlan } from '../../contracts/helpers/proposedPlan.ts'
import { shownAnswersText } from '../../contracts/helpers/shownAnswersText.ts'
import { firstText } from '../../state/conversation/items/payload.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

/** Returns the text of an item, without trusting the item's shape. */
export function itemPlainText({
  type,
  payload,
  streams,
}: Pick<RuntimeItem, 'type' | 'payload' | 'streams'>): string {
  // Uses `||` so that an empty stream also falls back to the parts in the payload.
  if (type.endsWith('_message')) return streams.assistant_text || contentSearchText(payload)
  if (type === 'question_answer') return shownAnswersText(payload)
  const plan = proposedPlan(payload)
  if (plan) return plan
  // The type is the last resort, so an item without known fields still yields some text. An empty
  // reasoning stream is kept as it is, because `??` skips only null and undefined.
  return streams.reasoning_text ?? firstText(payload, 'command', 'title', 'path', 'name') ?? type
}

/** Returns the text of a message's parts, given the parts or the record that contains them. */
export function contentSearchText(content: unknown): string {
  // Anything that isn't a list in the end gives an empty string, and entries that aren't records
  // are dropped.
  const parts = isRecord(content) ? content.content : content
  return Array.isArray(parts) ? parts.filter(isRecord).map(partText).join('') : ''
}

function partText(part: Record<string, unknown>): string {
  if (part.kind === 'text') return firstText(part, 'text') ?? ''
  if (part.kind === 'file') return part.source === 'attachment' ? '' : (firstText(part, 'path') ?? '')
  // Parts are joined without a separator, so the comment brings its own line break.
  if (part.kind === 'diff_comment') return `${firstText(part, 'body') ?? ''}\n`
  const isMention = part.kind === 'mcp' || part.kind === 'thread'
  return isMention ? `@${firstText(part, 'name', 'title', 'threadId') ?? ''}` : ''
}
