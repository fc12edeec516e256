import type { RuntimeItem } from '../items/types.ts'
import { itemPayloadOfType, type AssistantMessagePayload } from './itemPayload.ts'
import { restatesReplyForm } from './replyForms.ts'

/**
 * Returns the text of an assistant message: the streamed text, unless the finished message contains a final
 * one.
 */
export function assistantItemText(item: RuntimeItem): string {
  const shown = shownTexts(item)
  if (typeof shown === 'string') return shown
  const text = shown.parts.filter((part) => part !== '').join('\n')
  return shown.areFinal && text.trim() === '' ? '' : text
}

export function hasVisibleAssistantText(item: RuntimeItem): boolean {
  const shown = shownTexts(item)
  return typeof shown === 'string' ? /\S/.test(shown) : shown.parts.some((part) => /\S/.test(part))
}

/** Whether the message contains only questions that are shown as a form, so that its text can be hidden. */
export function isReplyFormOnlyMessage(item: RuntimeItem, text: string): boolean {
  return (
    !item.parentItemId && restatesReplyForm(itemPayloadOfType(item, 'assistant_message')?.replyForm, text)
  )
}

function shownTexts(item: RuntimeItem): string | { parts: string[]; areFinal: boolean } {
  const payload = itemPayloadOfType(item, 'assistant_message')
  const parts = textParts(payload)
  const areFinal = item.state === 'completed' && payload?.displayAuthoritative === true && parts.length > 0
  return (!areFinal && item.streams.assistant_text) || { parts, areFinal }
}

function textParts(payload: AssistantMessagePayload | undefined): string[] {
  return (payload?.content ?? []).flatMap((part) =>
    part.kind === 'text' && typeof part.text === 'string' ? [part.text] : [],
  )
}
