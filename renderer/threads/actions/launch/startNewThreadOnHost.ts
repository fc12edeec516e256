import { hostProjectLocation } from '../../../contracts/records/projects/location.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { hasPromptContent } from '../../../runtime/values/segments.ts'
import {
  clearPendingHostThreadCreation,
  markHostThreadCreationFailed,
  pendingHostThreadCreation,
  type PendingHostThreadCreation,
  recordHostThreadCreation,
} from '../../../state/threads/hostThreadCreation.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { withThreadConfigSubmission } from '../input/withThreadConfigSubmission.ts'
import { isCommandFailedError, isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import {
  type HostThreadStart,
  hostSupportsThreadLaunchMetadata,
  hostTakesFirstMessages,
  startThreadOnHost,
} from '../outcomes/startThreadOnHost.ts'
import { createOnHost } from './announceLaunchThread.ts'
import type { LaunchRequest } from './launchRequest.ts'
import type { StartOutcome } from './startSession.ts'
import { setThreadWorkspaceOnHost } from '../../../remote/catalog/intents.ts'

/**
 * Starts a thread for the first time on the host that owns it. If the answer to an earlier attempt was lost,
 * repeats the same request with its old command id, so that the host doesn't start anything twice.
 */
export async function startNewThreadOnHost(
  host: HostConnectionAdapter,
  launch: LaunchRequest,
  creation: PendingHostThreadCreation,
): Promise<StartOutcome> {
  const { thread } = launch
  const { commandId, isNewWorktree, metadataCreated = false, metadataCreationUncertain } = creation
  const newWorktree = thread.worktreePath ? undefined : creation.firstMessage?.newWorktree
  const comesWithThread = metadataCreationUncertain === true || newWorktree !== undefined
  if (creation.firstMessage && comesWithThread && !metadataCreated && (await hostTakesFirstMessages(host))) {
    const { prompt, segments, userMessageItemId, clientContext } = launch
    // If the host may already have the thread, repeat the original first message instead of the new one. The
    // host ignores a repeated command, so a new message in it would get lost.
    const message = metadataCreationUncertain
      ? creation.firstMessage
      : definedOnly({ prompt, segments, userMessageItemId, clientContext, newWorktree })
    const announcement = await createOnHost(host, thread, message)
    clearPendingHostThreadCreation(thread.id)
    if (announcement === 'cancelled') return 'cancelled'
    await sendWhatCameLater(host, launch, message)
    return 'started'
  }
  const replay = creation.replay as HostThreadStart | undefined
  const start = replay ?? (await firstStart(host, launch, creation))
  recordHostThreadCreation(thread.id, { commandId, isNewWorktree, metadataCreated, replay: start })

  // Whether the host has refused to start the thread. For a repeated request, only the host's own error for
  // the command proves that, because the first request may have succeeded.
  const isRefusal = (error: unknown) =>
    !isOutcomeUncertainError(error) && (!replay || isCommandFailedError(error))
  try {
    const send = () => startThreadOnHost(host, start, { commandId })
    await withThreadConfigSubmission(thread.id, thread.config, send, isRefusal)
  } catch (error) {
    if (isRefusal(error)) markHostThreadCreationFailed(thread.id, { metadataCreated })
    throw error
  }

  if (await pendingHostThreadCreation(thread.id)?.removal) return 'cancelled'
  clearPendingHostThreadCreation(thread.id)
  if (!metadataCreated && host.sharesClientWorkspaces && thread.workspaceId && !start.workspaceId) {
    setThreadWorkspaceOnHost(thread.id, thread.workspaceId)
  }
  if (replay) await sendWhatCameLater(host, launch, replay)
  return 'started'
}

/**
 * Sends the message that the user wrote after a start whose answer was lost. That start was repeated with its
 * original message, so the newer one has to be sent separately.
 */
async function sendWhatCameLater(
  host: HostConnectionAdapter,
  launch: LaunchRequest,
  replay: Pick<HostThreadStart, 'prompt' | 'userMessageItemId'>,
): Promise<void> {
  const { thread, prompt, segments, userMessageItemId, modelSwitchItemId } = launch
  const isSameInput = userMessageItemId
    ? userMessageItemId === replay.userMessageItemId
    : prompt === replay.prompt
  if (isSameInput || !hasPromptContent(prompt, segments)) return
  const input = definedOnly({
    threadId: host.hostId,
    prompt,
    segments: segments && host.toHostSegments(segments),
    config: thread.config,
    userMessageItemId,
    modelSwitchItemId,
    questionAnswer: launch.questionAnswer,
    clientContext: launch.clientContext,
  })
  await host.withClient((client) => client.sendThreadInput(input))
}

async function firstStart(
  host: HostConnectionAdapter,
  { thread, projectLocation, prompt, segments, userMessageItemId, clientContext, initialSize }: LaunchRequest,
  { metadataCreated, isNewWorktree }: PendingHostThreadCreation,
): Promise<HostThreadStart> {
  const takesMetadata = metadataCreated || (await hostSupportsThreadLaunchMetadata(host))
  return definedOnly({
    threadId: host.hostId,
    projectLocation: metadataCreated ? hostProjectLocation(projectLocation) : undefined,
    projectId: host.hostProjectId(thread.projectId) ?? thread.projectId,
    agentKind: thread.agentKind,
    agentInstanceId: thread.agentInstanceId,
    config: thread.config,
    prompt,
    segments: segments && host.toHostSegments(segments),
    presentationMode: thread.presentationMode,
    userMessageItemId,
    worktreePath: thread.worktreePath,
    worktreeBranch: thread.worktreeBranch,
    isNewWorktree: isNewWorktree || undefined,
    groupId: thread.groupId,
    groupName: thread.groupName,
    title: thread.title,
    clientContext,
    ...(takesMetadata && {
      workspaceId: host.sharesClientWorkspaces ? thread.workspaceId : undefined,
      initialSize,
      parentThreadId: thread.parentThreadId && host.hostThreadId(thread.parentThreadId),
      prNumber: thread.prNumber,
    }),
  })
}
