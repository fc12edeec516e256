import { proposedPlan } from '../../contracts/helpers/proposedPlan.ts'
import { shownAnswersText } from '../../contracts/helpers/shownAnswersText.ts'
import { t } from '../../frame/text/t.ts'
import { copyAwaitedText } from '../../frame/toast/withUserActivation.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { getThread } from '../../state/selectors/records.ts'
import { itemsNewestFirst } from '../../threads/history/itemsNewestFirst.ts'
import { assistantMessageText, userMessageText } from '../../threads/submissions/transcripts.ts'

/** Whether everything is selected from within the conversation, for example by Ctrl+A. */
export function isWholeSelected(scroller: HTMLElement): boolean {
  const selection = getSelection()
  const content = scroller.querySelector('.legend-list-content-container')
  // If the user has clicked between the messages, where there is no text, the pane around the conversation
  // has the focus. Ctrl+A is then also meant for the conversation.
  const isMeant =
    scroller.closest('[data-pane-id]:focus') !== null ||
    [document.activeElement, selection?.anchorNode].some((node) => scroller.contains(node ?? null))
  return isMeant && content !== null && selection!.containsNode(content)
}

/**
 * Copies all messages of a conversation, read from the host. Rendering them would take long, and a window has
 * only a part of a long conversation.
 */
export function copyWholeConversation(threadId: string): void {
  copyAwaitedText(readMessages(threadId), t('All messages of the conversation were copied.')).catch(
    showFailure,
  )
}

async function readMessages(threadId: string): Promise<string | undefined> {
  const thread = getThread(threadId)
  if (!thread) return undefined
  const newestFirst: string[] = []
  for await (const item of itemsNewestFirst(thread, { compactDetails: true })) {
    const text = item.parentItemId ? '' : messageText(item as RuntimeItem)
    if (text) newestFirst.push(text)
  }
  return newestFirst.reverse().join('\n\n')
}

/**
 * Returns the text of a message, or an empty string for everything that the agent did between its messages.
 */
export function messageText(item: RuntimeItem): string {
  if (item.type === 'user_message') return userMessageText(item.payload)
  if (item.type === 'assistant_message') return assistantMessageText(item)
  if (item.type === 'question_answer') return shownAnswersText(item.payload)
  return proposedPlan(item.payload) ?? ''
}
