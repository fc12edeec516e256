import type { Project } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pinThread } from '../../../state/threads/holds.ts'
import {
  clearPendingHostThreadCreation,
  markHostThreadCreated,
  markHostThreadCreationUncertain,
} from '../../../state/threads/hostThreadCreation.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { probeAndRefreshHostThread } from '../outcomes/probeHostThreadPresence.ts'
import { launchAgentContext } from '../titles/launchAgentContext.ts'
import { requestThreadTitle } from '../titles/requestThreadTitle.ts'

/**
 * Tells the host that owns a new thread about it, and asks for a better title. False when the user deleted the thread
 * meanwhile; rejects when the host refuses it.
 */
export async function announceLaunchThread(
  thread: Thread,
  project: Project,
  prompt: string,
  segments?: readonly PromptSegment[],
): Promise<boolean> {
  const host = ports.owningHostAdapter(thread)
  if (host && !(await createOnHost(host, thread))) return false
  const { projectAgentStatuses, titlePrompt } = launchAgentContext(
    project,
    thread.agentKind,
    prompt,
    segments,
  )
  if (titlePrompt.trim()) {
    requestThreadTitle(thread.id, project.location, projectAgentStatuses, titlePrompt, thread.title)
  }
  return true
}

async function createOnHost(host: HostConnectionAdapter, thread: Thread): Promise<boolean> {
  const unpin = pinThread(thread.id)
  const deletion = watchDeletion(thread.id)
  try {
    try {
      await host.sendThreadCommand(createCommand(host, thread))
      markHostThreadCreated(thread.id)
    } catch (error) {
      if (!isOutcomeUncertainError(error)) throw error
      const isThere = await findOnHost(host, thread)
      if (!isThere && !deletion.hasHappened()) throw error
    }
    if (!deletion.hasHappened()) return true
    await host.sendThreadCommand({ kind: 'delete', threadId: host.hostId })
    clearPendingHostThreadCreation(thread.id)
    host.removeConfirmedThreads([thread.id])
    return false
  } finally {
    deletion.stopWatching()
    unpin()
  }
}

/** For a command whose answer was lost: a thread that is there was created by it. */
async function findOnHost(host: HostConnectionAdapter, { id }: Thread): Promise<boolean> {
  markHostThreadCreationUncertain(id)
  const isThere = (await probeAndRefreshHostThread(host, id)) === 'present'
  if (isThere) markHostThreadCreated(id)
  return isThere
}

/** Its record goes with the thread, so that a row which comes back from the host is no proof. */
function watchDeletion(threadId: string) {
  let isDeleted = false
  const stopWatching = useAppStore.subscribe(({ threads }, previous) => {
    if (threads !== previous.threads && !threads.some(({ id }) => id === threadId)) isDeleted = true
  })
  return { hasHappened: () => isDeleted, stopWatching }
}

function createCommand(host: HostConnectionAdapter, thread: Thread) {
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
  })
}
