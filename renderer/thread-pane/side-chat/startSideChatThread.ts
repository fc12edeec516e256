/*
 * Creates the thread of a side chat in the app store at once, then binds it in the desktop shell,
 * reads the parent conversation and launches the thread on its host. The user may close the side
 * chat at any await, so the code asks the shell again after the slow steps. The outcome is
 * recorded under the entry's id as accepted, uncertain or failed. The mark that
 * retainSideChatThread sets is held until all this has ended.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { SideChatEntry, SideChatSelection } from '../../contracts/shell/sideChat.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../contracts/wire/names.ts'
import { settleClientSubmission } from '../../threads/submissions/send.ts'
import { stageSubmissionAttachments } from '../../threads/submissions/staging.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { callHost } from '../../runtime/bridge.ts'
import { retainSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { getThread } from '../../state/selectors/records.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { insertLaunchUserMessage } from '../../threads/actions/launch/insertLaunchUserMessage.ts'
import { launchThread } from '../../threads/actions/launch/launchThread.ts'
import { reportThreadLaunchError } from '../../threads/actions/launch/reportThreadLaunchError.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { closeThreadSession } from '../../threads/actions/sessions/closeThreadSession.ts'
import { captureParentConversationContext } from './parentSnapshot.ts'

export type SideChatMessage = { prompt: string; segments: PromptSegment[]; selection: SideChatSelection }

/**
 * Creates a side chat's thread and sends its first message. Calls `onCreated` synchronously. A failure is
 * shown in the thread, and reported to the composer that waits for the submission.
 */
export async function startSideChatThread(
  entry: SideChatEntry,
  project: Project,
  message: SideChatMessage,
  onCreated: (threadId: string) => void,
): Promise<void> {
  const { prompt, segments } = message
  // Read the source thread again, because it may have moved to another worktree since the side chat was
  // opened.
  const source = getThread(entry.source.id) ?? entry.source
  const host = hostAdapterFor(source)
  const hostId = crypto.randomUUID()
  // With a host adapter, the row supplies a thread id that may differ from the host's own id.
  // Without one, both are the same. Staging needs the host's id, so it is kept separately.
  const row = host?.projectThreadRow(hostId) ?? { threadId: hostId }
  const { threadId } = row
  // Mark the thread as a side chat before it is created, or the thread lists would show it for a moment.
  const release = retainSideChatThread(threadId)
  const { id: parentThreadId, workspaceId, worktreePath, worktreeBranch } = source
  const { createThread, updateThreadRuntime, deleteThread } = useAppStore.getState()
  const thread = createThread({
    ...row,
    ...message.selection,
    projectId: project.id,
    workspaceId,
    worktreePath,
    worktreeBranch,
    parentThreadId,
    prompt,
    title: entry.title,
    presentationMode: 'gui',
    focus: false,
  })
  // The item is inserted before the launch, and its id is passed on, so that the launch can refer
  // to the message already shown.
  const userMessageItemId = insertLaunchUserMessage(thread, prompt, segments)
  updateThreadRuntime(threadId, { status: 'working', attention: 'working', canResumeWithConfig: false })
  // Nothing above awaits, which is what makes this call synchronous. An await before it would
  // break that promise to the caller.
  onCreated(threadId)

  // Not awaited, and its failure is ignored, so trouble with recording the outcome doesn't end up
  // in the catch block as a failed launch.
  const settle = (state: 'accepted' | 'uncertain' | 'failed') =>
    ignoreFailure(settleClientSubmission(entry.id, state))
  // Used when the side chat was closed before a launch succeeded: the local thread goes away and
  // the message counts as failed.
  const abandon = () => {
    deleteThread(threadId)
    settle('failed')
  }
  try {
    // Both run at the same time, and a failure of either prevents the launch.
    const [clientContext] = await Promise.all([
      captureParentConversationContext(source),
      callHost('bindSideChatThread', { id: entry.id, threadId, thread, ...message }),
    ])
    // Must follow the binding, because wasClosed takes any thread id that the shell doesn't list
    // as closed.
    if (await wasClosed(threadId)) return abandon()
    await launchThread({
      thread,
      projectLocation: resolveWorktreeLocation(project.location, worktreePath),
      prompt,
      segments: await staged(thread, segments, hostId),
      clientContext,
      userMessageItemId,
      initialSize: DEFAULT_TERMINAL_SIZE,
    })
    settle('accepted')
    // The message was accepted by now, so a side chat closed during the launch needs its session
    // closed instead of a failed submission.
    if (await wasClosed(threadId)) ignoreFailure(closeThreadSession(threadId))
  } catch (error) {
    // Checked first, because an error can't usefully be shown in a thread whose side chat is gone.
    if (await wasClosed(threadId)) return abandon()
    // The host may have received the message, so this is neither recorded as failed nor reported
    // as a launch error.
    if (isOutcomeUncertainError(error)) return settle('uncertain')
    settle('failed')
    reportThreadLaunchError(threadId, error)
  } finally {
    // Also runs after the early returns above, so the mark is released on every path out of the
    // try block.
    release()
  }
}

/** Whether the side chat was closed. If the shell doesn't answer, assume that it wasn't. */
const wasClosed = (threadId: string) =>
  callHost('getSideChatThreadIds').then(
    (kept) => !kept.includes(threadId),
    () => false,
  )

/**
 * Stages the whole list if at least one segment refers to a thread or to a file among the
 * browser's drafts. Otherwise the same array is returned and no staging takes place.
 */
async function staged(thread: Thread, segments: PromptSegment[], hostId: string): Promise<PromptSegment[]> {
  const isKeptHere = segments.some(
    (segment) =>
      segment.kind === 'thread' || (segment.kind === 'attachment' && isClientDraftAssetPath(segment.path)),
  )
  return isKeptHere ? stageSubmissionAttachments(thread, segments, hostId) : segments
}
