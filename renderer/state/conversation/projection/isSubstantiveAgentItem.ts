import type { RuntimeItem } from '../items/types.ts'
import { isAskUserQuestionName, isCrossagentLaunchTool } from '../items/toolCalls.ts'
import { trimmedText } from '../items/payload.ts'
import { assistantItemText, hasVisibleAssistantText, isReplyFormOnlyMessage } from './assistantText.ts'
import { itemPayloadOfType } from './itemPayload.ts'
import { isToolLikeItem } from './itemPlaces.ts'
import { isPlayableVideoUrl } from './videos.ts'

const bookkeeping: ReadonlySet<string> = new Set(['plan', 'goal', 'pending_request', 'error'])

/**
 * Whether an item contains something that the agent said or did, rather than data for panels such as the
 * plan.
 */
export function isSubstantiveAgentItem(item: RuntimeItem): boolean {
  if (bookkeeping.has(item.type)) return false
  if (item.type === 'assistant_message') {
    return item.state !== 'completed' || item.detailsDeferred === true || isTelling(item)
  }
  if (!isToolLikeItem(item)) return true
  const { name, title, status } = item.payload
  // Ignore calls that ask the user a question or start another agent, because both are shown elsewhere.
  if (isAskUserQuestionName(name) || isAskUserQuestionName(title)) return false
  if (isCrossagentLaunchTool(item.payload) && status !== 'error') return false
  return trimmedText(name) !== undefined
}

function isTelling(item: RuntimeItem): boolean {
  const payload = itemPayloadOfType(item, 'assistant_message')
  const hasMedia = payload?.content.some(
    (part) => part.kind === 'image' || (part.kind === 'file' && isPlayableVideoUrl(part.path, part.mimeType)),
  )
  if (hasMedia) return true
  return payload?.replyForm?.questions.length
    ? !isReplyFormOnlyMessage(item, assistantItemText(item))
    : hasVisibleAssistantText(item)
}
