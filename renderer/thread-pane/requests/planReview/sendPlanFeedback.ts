import { useComposerInputInboxStore } from '../../../composer/inbox/useComposerInputInboxStore.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { insertSendUserMessage } from '../../../threads/actions/input/optimisticInputs.ts'
import { sendPromptToThread } from '../../../threads/actions/input/sendPromptToThread.ts'
import { learnMessageFate, removeOwnMessage } from '../../compose/messageFate.ts'

/** Rejects when the host refuses it. Where the line broke, the composer gets what the host turns out not to have. */
export async function sendPlanFeedback(thread: Thread, prompt: string): Promise<void> {
  const shown = insertSendUserMessage(thread, prompt)
  const outcome = await sendPromptToThread(thread.id, prompt, undefined, { shown })
  if (outcome.kind === 'accepted') return
  if (shown)
    learnMessageFate(shown, (fate) => {
      if (fate === 'arrived') return
      removeOwnMessage(shown)
      if (outcome.kind === 'uncertain')
        useComposerInputInboxStore.getState().enqueue(thread.id, [{ kind: 'text', content: prompt }])
    })
  throw outcome.error
}
