import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { useAppStore } from '../../state/app/store.ts'
import { findResendCandidate } from './findResendCandidate.ts'
import { showSendFailure } from './showSendFailure.ts'

/** For the agent, so in English. */
const CONTINUE_PROMPT = 'Continue from where you left off.'

/** Sends a message again that got no answer; an agent that had begun is asked to go on. No draft is at stake. */
export function resumeInterruptedTurn(
  threadId: string,
  send: (prompt: string, segments?: PromptSegment[]) => Promise<void>,
): void {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, requestChatScrollToPrompt } =
    useAppStore.getState()
  const candidate = findResendCandidate(runtimeItemIdsByThread[threadId], runtimeItemsByIdByThread[threadId])
  requestChatScrollToPrompt(threadId)
  const sent =
    candidate?.kind === 'resend' ? send(candidate.prompt, candidate.segments) : send(CONTINUE_PROMPT)
  sent.catch(showSendFailure)
}
