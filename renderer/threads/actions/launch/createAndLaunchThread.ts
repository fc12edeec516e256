import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { ClientContext } from '../../../contracts/records/threads/threadInput.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { discardClientSubmission } from '../../submissions/send.ts'
import { inSendOrder } from '../input/inSendOrder.ts'
import { locateThread, resolveWorktreeLocation } from '../input/locateThread.ts'
import { updateShownMessage } from '../input/shownMessages.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { announceLaunchThread } from './announceLaunchThread.ts'
import { restartTurnClock } from '../messages/restartTurnClock.ts'
import { createLaunchThreadRow, type NewLaunch } from './createLaunchThreadRow.ts'
import { insertLaunchUserMessage } from './insertLaunchUserMessage.ts'
import { launchThread, noteLaunched, stageLaunchAttachments } from './launchThread.ts'
import { reportThreadLaunchError } from './reportThreadLaunchError.ts'

/**
 * Creates a thread, shows it with its first message, and starts its agent. A failure is shown in
 * the thread and rethrown.
 */
export async function createAndLaunchThread(
  launch: NewLaunch & { userMessageItemId?: string | undefined; clientContext?: ClientContext | undefined },
): Promise<'started' | 'cancelled'> {
  const { project, prompt, segments, worktreePath, clientContext } = launch
  const created = createLaunchThreadRow(launch)
  const { id } = created
  const userMessageItemId = launch.userMessageItemId ?? insertLaunchUserMessage(created, prompt, segments)
  async function start(): Promise<void> {
    const message = definedOnly({ prompt, segments, userMessageItemId, clientContext })
    const staged = await stageLaunchAttachments(created, message)
    restartTurnClock(id)
    const announcement = await announceLaunchThread(created, project, staged)
    if (announcement === 'begun') noteLaunched(created, project.location, staged)
    if (announcement !== 'created') return
    const thread = openThread(id)
    if (!thread) return
    await launchThread({
      thread,
      projectLocation: resolveWorktreeLocation(project.location, worktreePath),
      prompt,
      segments: staged.segments,
      userMessageItemId,
      clientContext,
      initialSize: DEFAULT_TERMINAL_SIZE,
    })
  }
  try {
    // Later messages wait in the same queue until the agent has started.
    await inSendOrder(id, start)
  } catch (error) {
    const isThere = useAppStore.getState().threads.some((thread) => thread.id === id)
    if (isThere && !isOutcomeUncertainError(error)) reportThreadLaunchError(id, error)
    throw error
  }
  return openThread(id) ? 'started' : 'cancelled'
}

/**
 * Delivers the first message of a thread again, after the thread's start has failed. If it were sent like any
 * other message, the timeline would show it twice: once as failed, and once as delivered.
 */
export async function launchThreadAgain(
  threadId: string,
  message: { prompt: string; segments: PromptSegment[]; userMessageItemId: string },
): Promise<void> {
  const located = locateThread(threadId)
  if (!located) return
  const shown = { threadId, userMessageItemId: message.userMessageItemId }
  updateShownMessage(shown, { clientInputDelivery: 'pending' })
  try {
    await inSendOrder(threadId, () =>
      launchThread({ ...located, ...message, initialSize: DEFAULT_TERMINAL_SIZE }),
    )
    // Delete the copy of the message that was kept after the thread had failed to start.
    await discardClientSubmission(located.thread.remoteId ?? threadId)
  } catch (error) {
    const isUncertain = isOutcomeUncertainError(error)
    updateShownMessage(shown, { clientInputDelivery: isUncertain ? 'uncertain' : 'failed' })
    if (!isUncertain) reportThreadLaunchError(threadId, error)
    throw error
  }
}

/** Returns the thread as it is now. Undefined if the user has archived or deleted it. */
function openThread(threadId: string) {
  return useAppStore.getState().threads.find(({ id, archived }) => id === threadId && !archived)
}
