import { crewBindingFromConfig } from '../../../contracts/records/agents/crewBinding.ts'
import { isHomeProjectId } from '../../../contracts/records/projects/project.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { machineKeyOf } from '../../../contracts/helpers/machineKey.ts'
import { getCrewLibrary } from '../../../thread-pane/crews/useCrewsForScope.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { hasPromptContent } from '../../../runtime/values/segments.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isClientDraftAssetPath } from '../../../state/drafts/clientDraftDatabase.ts'
import {
  markHostThreadCreationFailed,
  pendingHostThreadCreation,
} from '../../../state/threads/hostThreadCreation.ts'
import { ports } from '../../ports.ts'
import { trackThreadInputSubmitted, trackThreadStarted } from '../analytics/trackThreadEvents.ts'
import { captureThreadFileCheckpoint } from '../messages/threadFileCheckpoints.ts'
import { lastTurnModel } from '../messages/modelSwitchMarker.ts'
import { showThreadStatus } from '../messages/showThreadStatus.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { reconcileUncertainThreadCommand } from '../outcomes/reconcileUncertainThreadCommand.ts'
import { markErrorAlreadyShown } from '../outcomes/shownErrors.ts'
import { warnUncertainThreadCommand } from '../outcomes/warnUncertainThreadCommand.ts'
import { newLaunchUserMessageId, showLaunchMessage } from './insertLaunchUserMessage.ts'
import { isEmptyLaunch, type LaunchRequest } from './launchRequest.ts'
import { noteMcpServers, startSession } from './startSession.ts'
import { stageSubmissionAttachments } from '../../submissions/staging.ts'

/**
 * Shows the first message and asks the owning host to start the thread's agent. Resolves when the host has
 * accepted the launch, or if the user removes the thread before that. Rejects with an error for the caller to
 * show.
 */
export async function launchThread(request: LaunchRequest): Promise<void> {
  const { thread, prompt, segments, providerSwitch } = request
  const isChat = thread.presentationMode === 'gui'
  const { holdPendingInput, holdProviderSwitch } = useAppStore.getState()
  const releaseInput =
    isChat && hasPromptContent(prompt, segments) ? holdPendingInput(thread.id) : () => undefined
  const releaseSwitch =
    isChat && providerSwitch ? holdProviderSwitch(thread.id, providerSwitch.fromAgentKind) : () => undefined
  try {
    rememberChoices(thread, request.projectLocation)
    const launch = await showFirstMessage(await stageLaunchAttachments(thread, request))
    const outcome = await startSession(launch)
    if (outcome === 'started') noteStarted(launch)
    else releaseInput()
  } catch (error) {
    releaseInput()
    releaseSwitch()
    throw isOutcomeUncertainError(error) ? await settleUncertainLaunch(request, error) : error
  } finally {
    releaseSwitch()
  }
}

/**
 * Call when the host has started a thread's agent itself. Does what also follows a launch by this window,
 * such as remembering the model as recently used.
 */
export function noteLaunched(
  thread: Thread,
  projectLocation: ProjectLocation,
  message: Pick<LaunchRequest, 'prompt' | 'segments'>,
): void {
  rememberChoices(thread, projectLocation)
  noteMcpServers(thread)
  noteStarted({ ...message, thread })
}

/** Uploads the prompt's attachments that are stored in this browser, so that the agent can read them. */
export async function stageLaunchAttachments<Message extends { segments?: PromptSegment[] | undefined }>(
  thread: Thread,
  message: Message,
): Promise<Message> {
  const { segments } = message
  const isKeptHere = segments?.some(
    (segment) => segment.kind === 'attachment' && isClientDraftAssetPath(segment.path),
  )
  if (!segments || !isKeptHere) return message
  const hostThreadId = ports.owningHostAdapter(thread)?.hostId ?? thread.id
  return { ...message, segments: await stageSubmissionAttachments(thread, segments, hostThreadId) }
}

/** Records the model and the crew as recently used, so that they are offered first next time. */
function rememberChoices(thread: Thread, projectLocation: ProjectLocation): void {
  const { agentKind, config, presentationMode, remoteServerId } = thread
  const crewId = crewBindingFromConfig(config)?.crewId
  const machineKey = machineKeyOf({ ...projectLocation, remoteServerId })
  const isThisMachine = machineKey === 'local'
  if (crewId && !isThisMachine) getCrewLibrary(machineKey).setCrewLastUsedAt(crewId, Date.now())
  if (!config.model) return
  useSharedSettingsStore
    .getState()
    .pushRecentModel(
      agentKind,
      config.model,
      presentationMode,
      config.effort,
      config.fast,
      isThisMachine ? crewId : undefined,
    )
}

/**
 * Shows the first message of a new thread. Returns the request with the message's id, so that the timeline
 * and the host use the same id.
 */
async function showFirstMessage(request: LaunchRequest): Promise<LaunchRequest> {
  const { thread, projectLocation, prompt, segments, providerSwitch } = request
  const hasInput = thread.presentationMode === 'gui' && hasPromptContent(prompt, segments)
  // Read the previous model before the marker for a change of model is inserted, because afterwards the
  // marker's model would be returned.
  const previousTurnModel =
    request.previousTurnModel ?? (hasInput && !providerSwitch ? lastTurnModel(thread.id) : undefined)

  let { userMessageItemId, modelSwitchItemId } = request
  if (!userMessageItemId && providerSwitch) {
    userMessageItemId = newLaunchUserMessageId(thread, prompt, segments)
  } else if (!userMessageItemId) {
    userMessageItemId = replayedMessageId(request)
    const shown = userMessageItemId ? undefined : showLaunchMessage(thread, prompt, segments)
    userMessageItemId ??= shown?.itemId
    modelSwitchItemId ??= shown?.marker?.itemId
  }

  if (userMessageItemId) {
    useAppStore.getState().noteOptimisticUserMessage(thread.id, userMessageItemId)
    if (!providerSwitch) showThreadStatus(thread.id, { status: 'working', attention: 'working' })
    if (!isHomeProjectId(thread.projectId)) {
      await captureThreadFileCheckpoint({
        threadId: thread.id,
        checkpointItemId: userMessageItemId,
        projectLocation,
      })
    }
  }
  return { ...request, previousTurnModel, userMessageItemId, modelSwitchItemId }
}

/** If a start is being repeated, returns the id of its first message, which is already shown. */
function replayedMessageId({ thread, prompt }: LaunchRequest): string | undefined {
  const { userMessageItemId, prompt: sentPrompt } = pendingHostThreadCreation(thread.id)?.replay ?? {}
  const isSameInput = !prompt || prompt === sentPrompt
  return isSameInput && typeof userMessageItemId === 'string' ? userMessageItemId : undefined
}

function noteStarted({
  thread,
  prompt,
  segments,
}: Pick<LaunchRequest, 'thread' | 'prompt' | 'segments'>): void {
  const { provisioningWorktreeThreadIds, finishWorktreeProvisioning } = useAppStore.getState()
  if (provisioningWorktreeThreadIds[thread.id]) finishWorktreeProvisioning(thread.id)
  trackThreadStarted(thread)
  if (prompt || segments?.length) trackThreadInputSubmitted(thread, prompt, segments, 'initial')
}

/** Reads the thread again to learn whether the launch succeeded. Returns the error for the caller. */
async function settleUncertainLaunch(request: LaunchRequest, error: unknown): Promise<unknown> {
  const { thread, providerSwitch } = request
  const isThere = await reconcileUncertainThreadCommand(thread)
  const row = useAppStore.getState().threads.find(({ id }) => id === thread.id)
  const wasNew = !providerSwitch && !thread.sessionRef && thread.status !== 'error'
  if (isThere && wasNew && row?.status === 'error' && !row.sessionRef) {
    markHostThreadCreationFailed(thread.id, { metadataCreated: true })
    return new RemoteRequestError(
      row.errorMessage || translateErrorMessage(error),
      422,
      'thread_launch_failed',
      { cause: error, requestMayHaveCommitted: false },
    )
  }
  if (!isEmptyLaunch(request)) {
    warnUncertainThreadCommand(error)
    markErrorAlreadyShown(error)
  }
  return error
}
