import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { PresentationMode, ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { ThreadRowIdentity } from '../../hostConnectionAdapter.ts'
import { getExperimentById } from '../../../state/app/useExperimentsStore.ts'
import { launchAgentContext } from '../titles/launchAgentContext.ts'
import type { SubmissionOptions } from './submission.ts'
import { currentWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'

export type NewLaunch = Partial<ThreadRowIdentity> &
  SubmissionOptions & {
    project: Project
    agentKind: string
    config: ThreadConfig
    prompt: string
    segments?: PromptSegment[] | undefined
    presentationMode?: PresentationMode | undefined
    worktreePath?: string | undefined
    worktreeBranch?: string | undefined
    worktreeProvisioning?: boolean | undefined
    focus?: boolean | undefined
  }

/** Adds a new thread to the lists and shows it, with a title made from its prompt. */
export function createLaunchThreadRow(launch: NewLaunch): Thread {
  const { project, agentKind, prompt, segments, preserveActiveGroup = true, focus = true } = launch
  const { titlePrompt } = launchAgentContext(project, agentKind, prompt, segments)
  const isHome = isHomeProject(project)
  // Showing the new thread closes the draft, so a user who was writing there continues in the thread's
  // composer.
  const isWriting = focus && globalThis.document?.activeElement?.closest('[data-compose-dock^="draft:"]')
  const thread = useAppStore.getState().createThread({
    threadId: launch.threadId,
    remoteServerId: launch.remoteServerId,
    remoteId: launch.remoteId,
    projectId: project.id,
    // A thread outside of all projects can't inherit a project's workspace, so it gets the current one.
    workspaceId: isHome ? currentWorkspaceId() : undefined,
    agentKind,
    config: launch.config,
    prompt: titlePrompt,
    presentationMode: launch.presentationMode,
    worktreePath: launch.worktreePath,
    worktreeBranch: launch.worktreeBranch,
    worktreeProvisioning: launch.worktreeProvisioning,
    replacePaneId: launch.replacePaneId,
    focus,
    ...(focus && preserveActiveGroup && shownGroup()),
  })
  if (isWriting) useAppStore.getState().requestComposerFocus(thread.id)
  return thread
}

/**
 * Returns the thread group that the window shows. An experiment is also shown as a group, but new threads
 * don't join it.
 */
function shownGroup(): { groupId?: string; groupName?: string } {
  const { view, threads } = useAppStore.getState()
  const groupId = view.kind === 'thread' ? view.activeGroupId : undefined
  if (!groupId || getExperimentById(groupId)) return {}
  const groupName = threads.find((thread) => thread.groupId === groupId)?.groupName
  return { groupId, ...(groupName && { groupName }) }
}
