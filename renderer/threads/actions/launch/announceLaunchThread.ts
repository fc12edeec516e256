import type { Project } from '../../../contracts/records/projects/project.ts'
import type { FirstMessage } from '../../../contracts/records/threads/threadCommand.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { isHostConnectionError, isTransientHostError } from '../../../runtime/client/errors.ts'
import { TUNNEL_MS } from '../../../runtime/client/timeLimits.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pinThread } from '../../../state/threads/holds.ts'
import {
  clearPendingHostThreadCreation,
  markHostThreadCreated,
  markHostThreadCreationUncertain,
  noteFirstMessage,
} from '../../../state/threads/hostThreadCreation.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { restartClockOnDelivery } from '../messages/restartTurnClock.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { probeAndRefreshHostThread } from '../outcomes/probeHostThreadPresence.ts'
import { hostTakesFirstMessages } from '../outcomes/startThreadOnHost.ts'
import { launchAgentContext } from '../titles/launchAgentContext.ts'
import { requestThreadTitle } from '../titles/requestThreadTitle.ts'

const AGAIN_AFTER_MS = [200, 1000]
const LOOK_OUT_MS = 2000

export type Announcement =
  /** The host has the first message and starts the agent itself, even if this window is closed. */
  | 'begun'
  /** The host is older and has only created the thread, so this window must launch the agent. */
  | 'created'
  /** The user deleted the thread while it was being created. */
  | 'cancelled'

/**
 * Creates a new thread on the host that owns it, and requests a better title. Rejects if the
 * host refuses the thread.
 */
export async function announceLaunchThread(
  thread: Thread,
  project: Project,
  message: FirstMessage,
  { keepsTitle = false } = {},
): Promise<Announcement> {
  const { prompt, segments } = message
  const host = ports.owningHostAdapter(thread)
  const announcement = host
    ? await restartClockOnDelivery(thread.id, createOnHost(host, thread, message))
    : 'created'
  if (announcement === 'cancelled') return announcement
  const { projectAgentStatuses, titlePrompt } = launchAgentContext(
    project,
    thread.agentKind,
    prompt,
    segments,
  )
  if (!keepsTitle && titlePrompt.trim()) {
    requestThreadTitle(thread.id, project.location, projectAgentStatuses, titlePrompt, thread.title)
  }
  if (announcement === 'begun') clearPendingHostThreadCreation(thread.id)
  return announcement
}

/**
 * Creates a thread on its host, together with its first message. If the host couldn't be reached then, this
 * is called again with the next message that the user sends.
 */
export async function createOnHost(
  host: HostConnectionAdapter,
  thread: Thread,
  message: FirstMessage,
): Promise<Announcement> {
  const unpin = pinThread(thread.id)
  // Note the first message before the host has it. Otherwise, the empty history of the new thread would
  // replace the message on screen.
  const { segments, userMessageItemId: itemId } = message
  noteFirstMessage(thread.id, message)
  const { holdPendingInput, noteOptimisticUserMessage } = useAppStore.getState()
  const release = itemId ? holdPendingInput(thread.id) : () => undefined
  if (itemId) noteOptimisticUserMessage(thread.id, itemId)
  const deletion = watchDeletion(thread.id)
  try {
    const isWanted = () => !deletion.hasHappened()
    const isTaken = await tryAgain(() => hostTakesFirstMessages(host), isTransientHostError, isWanted).catch(
      (error: unknown) => {
        if (isWanted()) throw error
      },
    )
    if (deletion.hasHappened()) return 'cancelled'
    const firstMessage = isTaken
      ? definedOnly({ ...message, segments: segments && host.toHostSegments(segments) })
      : undefined
    try {
      const command = createCommand(host, thread, firstMessage)
      // The host may have the thread already if only its answer was lost. With the same id, the
      // command is idempotent.
      const options = { commandId: `thread-create:${host.hostId}` }
      await tryAgain(() => host.sendThreadCommand(command, options), isOutcomeUncertainError, isWanted)
      markHostThreadCreated(thread.id)
    } catch (error) {
      if (!isOutcomeUncertainError(error)) {
        if (deletion.hasHappened() && isHostConnectionError(error)) return 'cancelled'
        throw error
      }
      const isThere = await findOnHost(host, thread)
      if (!isThere && !deletion.hasHappened()) throw error
    }
    if (!deletion.hasHappened()) return isTaken ? 'begun' : 'created'
    await host.sendThreadCommand({ kind: 'delete', threadId: host.hostId })
    clearPendingHostThreadCreation(thread.id)
    host.removeConfirmedThreads([thread.id])
    return 'cancelled'
  } finally {
    release()
    deletion.stopWatching()
    unpin()
  }
}

async function tryAgain<Answer>(
  ask: () => Promise<Answer>,
  mayHelp: (error: unknown) => boolean,
  isWanted: () => boolean,
): Promise<Answer> {
  const patience = Date.now() + TUNNEL_MS
  let uncertainError: unknown
  for (let tries = 0; ; tries += 1) {
    try {
      return await ask()
    } catch (error) {
      const isAway = isHostConnectionError(error)
      if (isOutcomeUncertainError(error)) uncertainError = error
      const isInTime = tries < AGAIN_AFTER_MS.length || (isAway && Date.now() < patience)
      // If the last attempt didn't reach the host, an earlier one still may have. Throw the error of the
      // earlier attempt then, because it tells the caller that the outcome is uncertain.
      if (!isInTime || !isWanted() || !(isAway || mayHelp(error)))
        throw isAway ? (uncertainError ?? error) : error
    }
    await new Promise((resolve) => setTimeout(resolve, AGAIN_AFTER_MS[tries] ?? LOOK_OUT_MS))
  }
}

/** Checks whether a command whose answer was lost has created the thread. */
async function findOnHost(host: HostConnectionAdapter, { id }: Thread): Promise<boolean> {
  markHostThreadCreationUncertain(id)
  const isThere = (await probeAndRefreshHostThread(host, id)) === 'present'
  if (isThere) markHostThreadCreated(id)
  return isThere
}

/**
 * Watches whether the user deletes the thread while it is being created. This can't be checked afterwards,
 * because the record of the creation is deleted too, and the host's lists may bring the thread back.
 */
function watchDeletion(threadId: string) {
  let isDeleted = false
  const stopWatching = useAppStore.subscribe(({ threads }, previous) => {
    if (threads !== previous.threads && !threads.some(({ id }) => id === threadId)) isDeleted = true
  })
  return { hasHappened: () => isDeleted, stopWatching }
}

function createCommand(host: HostConnectionAdapter, thread: Thread, firstMessage: FirstMessage | undefined) {
  return definedOnly({
    kind: 'create' as const,
    threadId: host.hostId,
    projectId: host.hostProjectId(thread.projectId) ?? thread.projectId,
    title: thread.title,
    agentKind: thread.agentKind,
    agentInstanceId: thread.agentInstanceId,
    config: thread.config,
    presentationMode: thread.presentationMode,
    workspaceId: host.sharesClientWorkspaces ? thread.workspaceId : undefined,
    worktreePath: thread.worktreePath,
    worktreeBranch: thread.worktreeBranch,
    groupId: thread.groupId,
    groupName: thread.groupName,
    parentThreadId: thread.parentThreadId && host.hostThreadId(thread.parentThreadId),
    prNumber: thread.prNumber,
    firstMessage,
  })
}
