import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { withPermissions } from '../../../contracts/records/threads/threadConfig.ts'
import type {
  ClientContext,
  MessageAnswer,
  SteerInput,
} from '../../../contracts/records/threads/threadInput.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { localizeThreadMentions } from '../../../runtime/values/remoteIds.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { inSendOrder } from './inSendOrder.ts'
import { keepsPermissions } from './keepsPermissions.ts'

/*
 * Input for an agent that is working. The host stores it and reports what is queued, so nothing is shown
 * before that. These functions reject with the host's error, so that the composer can restore the text.
 */

/** The agent receives the input at its next opportunity, in the middle of its turn. */
export async function setThreadPendingSteer(
  thread: Thread,
  prompt: string,
  segments?: PromptSegment[],
  clientContext?: ClientContext,
  userMessageItemId?: string,
  answers?: MessageAnswer,
): Promise<void> {
  const input = stagedInput(thread, prompt, segments, clientContext, userMessageItemId)
  await inSendOrder(thread.id, () => callHost('setPendingSteer', { ...input, ...(answers && { answers }) }))
}

/** The agent receives the input when its turn is over. */
export async function queueThreadFollowUp(
  thread: Thread,
  prompt: string,
  segments?: PromptSegment[],
  clientContext?: ClientContext,
  userMessageItemId?: string,
): Promise<void> {
  const input = stagedInput(thread, prompt, segments, clientContext, userMessageItemId)
  await inSendOrder(thread.id, () => callHost('queueThreadFollowUp', input))
}

export async function clearThreadPendingSteer(threadId: string, id: string): Promise<void> {
  await callHost('clearPendingSteer', { threadId, id })
}

function stagedInput(
  thread: Thread,
  prompt: string,
  segments: PromptSegment[] | undefined,
  clientContext: ClientContext | undefined,
  userMessageItemId: string | undefined,
): SteerInput {
  return definedOnly({
    threadId: thread.id,
    prompt,
    segments: localizeThreadMentions(thread, segments),
    // Use the current permissions, because the user may have restricted them while the files were uploading.
    config: withPermissions(thread.config, getThread(thread.id)?.config ?? thread.config),
    keepsPermissions: keepsPermissions(thread),
    clientContext,
    userMessageItemId,
  })
}
