import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { QuestionAnswerRecord } from '../../contracts/records/threads/threadInput.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { getThread } from '../../state/selectors/records.ts'
import { insertSendUserMessage } from '../../threads/actions/input/optimisticInputs.ts'
import { sendPromptToThread } from '../../threads/actions/input/sendPromptToThread.ts'
import { learnMessageFate, removeOwnMessage } from './messageFate.ts'

type Options = {
  segments?: PromptSegment[] | undefined
  questionAnswer?: QuestionAnswerRecord
  /** The message's own id, where other devices may send the same one. */
  itemId?: string
  onLost?: () => void
}

/**
 * For a message that was not written in a composer. Rejects when the host refuses it. Where the line broke and the host
 * turns out not to have it, nothing is left of it but what `onLost` keeps.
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
    learnMessageFate(shown, (fate) => {
      if (fate === 'arrived') return
      removeOwnMessage(shown)
      if (outcome.kind === 'uncertain') onLost?.()
    })
  throw outcome.error
}

/** The same for a text that is nowhere else: what got lost is offered in the thread's composer. */
export const sendOrOffer = (threadId: string, prompt: string): Promise<void> =>
  sendWithoutDraft(threadId, prompt, {
    onLost: () =>
      useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content: prompt }]),
  })
