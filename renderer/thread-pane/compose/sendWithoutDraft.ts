import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { QuestionAnswerRecord } from '../../contracts/records/threads/threadInput.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { getThread } from '../../state/selectors/records.ts'
import { insertSendUserMessage } from '../../threads/actions/input/optimisticInputs.ts'
import { sendPromptToThread } from '../../threads/actions/input/sendPromptToThread.ts'
import { whenMessageFateKnown, removeOwnMessage } from './messageFate.ts'

type Options = {
  segments?: PromptSegment[] | undefined
  questionAnswer?: QuestionAnswerRecord
  /**
   * An id for the message. Set it if other devices may send the same message, so that the host accepts only
   * one.
   */
  itemId?: string
  onLost?: () => void
}

/**
 * Sends a message that wasn't written in a composer. Rejects if the host refuses it, or if the connection
 * broke before the host confirmed it. If the host then turns out not to have the message, it is removed from
 * the conversation. Its text is then lost, unless `onLost` keeps it.
 */
export async function sendWithoutDraft(
  threadId: string,
  prompt: string,
  { segments, questionAnswer, itemId, onLost }: Options = {},
): Promise<void> {
  const thread = getThread(threadId)
  const shown =
    thread && insertSendUserMessage(thread, prompt, segments, definedOnly({ itemId, questionAnswer }))
  const outcome = await sendPromptToThread(threadId, prompt, segments, { shown, questionAnswer })
  if (outcome.kind === 'accepted') return
  if (shown)
    whenMessageFateKnown(shown, (fate) => {
      if (fate === 'arrived') return
      removeOwnMessage(shown)
      if (outcome.kind === 'uncertain') onLost?.()
    })
  throw outcome.error
}

/**
 * Sends a text that exists nowhere else, like `sendWithoutDraft`. If it gets lost, it is added to the
 * thread's composer.
 */
export const sendOrOffer = (threadId: string, prompt: string): Promise<void> =>
  sendWithoutDraft(threadId, prompt, {
    onLost: () =>
      useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content: prompt }]),
  })
