import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { settleClientSubmission } from '../../threads/submissions/send.ts'
import { getThread } from '../../state/selectors/records.ts'
import { requireAccepted } from '../../threads/actions/input/deliverThreadInput.ts'
import { sendPromptToThread } from '../../threads/actions/input/sendPromptToThread.ts'
import { openSideChat, revealSideChat } from './openSideChat.ts'
import { captureParentConversationContext } from './parentSnapshot.ts'
import { useSideChatPanelStore } from './useSideChatPanelStore.ts'

/**
 * Asks a question in the thread's side chat. Uses the existing side chat if it has a conversation, because
 * starting another would end it and delete that conversation. Once the question is sent, its stored copy is
 * marked as accepted.
 */
export async function askInSideChat(
  threadId: string,
  prompt: string,
  segments: PromptSegment[],
  clientSubmissionId: string,
): Promise<boolean> {
  const entry = useSideChatPanelStore.getState().entries[threadId]
  const chatId = entry?.existingThreadId
  if (!chatId || !getThread(chatId)) {
    const unsent = entry && !chatId && { prompt: entry.prompt, segments: entry.segments ?? [] }
    return openSideChat(threadId, prompt, segments, { clientSubmissionId, ...(unsent && { unsent }) })
  }
  await revealSideChat(threadId, { takesFocus: false })
  const clientContext = await captureParentConversationContext(entry.source)
  await requireAccepted(sendPromptToThread(chatId, prompt, segments, { clientContext }))
  await settleClientSubmission(clientSubmissionId, 'accepted')
  return true
}
