import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { useAppStore } from '../../state/app/store.ts'
import { sendAgain } from '../../threads/actions/input/sendAgain.ts'
import { findResendCandidate } from './findResendCandidate.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/** For the agent, so in English. */
const CONTINUE_PROMPT = 'Continue from where you left off.'

/** Sends a message again that got no answer; an agent that had begun is asked to go on. No draft is at stake. */
export function resumeInterruptedTurn(
  threadId: string,
  send: (prompt: string, segments?: PromptSegment[]) => Promise<void>,
): void {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, requestChatScrollToPrompt } =
    useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const itemIds = runtimeItemIdsByThread[threadId] ?? []
  const lastMessage = itemIds.findLast((id) => items[id]?.type === 'user_message')
  const candidate = findResendCandidate(itemIds, items)
  requestChatScrollToPrompt(threadId)
  const again = () =>
    candidate?.kind === 'resend' ? send(candidate.prompt, candidate.segments) : send(CONTINUE_PROMPT)
  // One that the host has and no agent got would stand there twice.
  const isUnsent = lastMessage !== undefined && items[lastMessage]?.payload.isUnsent === true
  const sent = isUnsent ? sendAgain(threadId, lastMessage) : again()
  sent.catch(reportCommandFailure)
}
