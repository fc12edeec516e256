import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { withdrawReports } from '../../runtime/failureReports.ts'
import { segmentsToPromptText, setQuotesApart } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import { pendingHostThreadCreation } from '../../state/threads/hostThreadCreation.ts'
import { sendAgain } from '../../threads/actions/input/sendAgain.ts'
import { launchThreadAgain } from '../../threads/actions/launch/createAndLaunchThread.ts'
import { findResendCandidate } from './findResendCandidate.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/** Addressed to the agent, so always in English. */
const CONTINUE_PROMPT = 'Continue from where you left off.'

/**
 * Sends the last message again if the agent hasn't answered it, or else asks the agent to continue. Doesn't
 * touch the thread's draft.
 */
export function resumeInterruptedTurn(
  threadId: string,
  send: (prompt: string, segments: PromptSegment[] | undefined, itemId: string) => Promise<void>,
): void {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, requestChatScrollToPrompt } =
    useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const itemIds = runtimeItemIdsByThread[threadId] ?? []
  const lastMessage = itemIds.findLast((id) => items[id]?.type === 'user_message')
  const candidate = findResendCandidate(itemIds, items)
  requestChatScrollToPrompt(threadId)
  const itemId = continuationId(lastMessage ?? threadId, getThread(threadId)?.interruptedTurn?.startedAt)
  const again = () =>
    candidate?.kind === 'resend'
      ? send(candidate.prompt, candidate.segments, itemId)
      : send(CONTINUE_PROMPT, undefined, itemId)
  // If the host has the last message, but no agent received it, send that message again. A new one with the
  // same text would appear as a duplicate.
  const isUnsent = lastMessage !== undefined && items[lastMessage]?.payload.isUnsent === true
  // If the host never created the thread, its first message exists only in this window. Send that message
  // again with the same id, so that it doesn't appear twice.
  const isHere = lastMessage !== undefined && pendingHostThreadCreation(threadId) !== undefined
  const sent = isUnsent
    ? sendAgain(threadId, lastMessage)
    : isHere && candidate?.kind === 'resend'
      ? launchAgain(threadId, { ...candidate, userMessageItemId: lastMessage })
      : again()
  sent.catch(reportCommandFailure)
}

/**
 * Returns the same id on all devices, so that the host accepts the message only once, even if the user has
 * pressed the button to continue on two of them.
 */
function continuationId(messageId: string, startedAt = ''): string {
  const [, first, count = '1'] = /^(.*?)(?:~(\d+)~[^~]*)?$/s.exec(messageId)!
  return `${first}~${Number(count) + 1}~${startedAt}`
}

/**
 * Creates a thread again that the host failed to create. That failure has put the first message back into the
 * project's draft, and shown an error. Removes both once the thread exists.
 */
async function launchAgain(
  threadId: string,
  { prompt, segments, userMessageItemId }: Parameters<typeof launchThreadAgain>[1],
): Promise<void> {
  await launchThreadAgain(threadId, { prompt, segments, userMessageItemId })
  const projectId = getThread(threadId)?.projectId
  if (projectId === undefined) return
  withdrawReports({ name: 'launch', args: [projectId] })
  const { draftContents, clearDraftContent } = useAppStore.getState()
  const draft = draftContents[projectId]
  if (draft?.attachments.length === 0 && segmentsToPromptText(setQuotesApart(draft.segments)) === prompt)
    clearDraftContent(projectId)
}
