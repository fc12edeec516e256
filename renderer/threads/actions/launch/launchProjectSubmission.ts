import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { withdrawOnceReached } from '../../../runtime/failureReports.ts'
import { refreshProjectGitStatus } from '../../../state/git/status/refreshProjectGitStatus.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { ThreadRowIdentity } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { markErrorAlreadyShown } from '../outcomes/shownErrors.ts'
import { watchProjectWorktree } from '../worktrees/watchProjectWorktrees.ts'
import { setUpNewWorktree } from '../worktrees/worktreeSetup.ts'
import { createAndLaunchThread } from './createAndLaunchThread.ts'
import { launchInNewWorktree } from './launchInNewWorktree.ts'
import {
  launchDraftConfig,
  type ProjectSubmission,
  type SubmissionOptions,
  type SubmissionOutcome,
} from './submission.ts'
import { isProjectHostOffline } from '../../../remote/servers/availability.ts'
import { setProjectDraftConfigOnHost } from '../../../remote/catalog/intents.ts'

const noWorktree: Pick<ProjectSubmission, 'existingWorktreePath' | 'worktreeBranch'> = {}

/** Delay before git is read, so that the setup script can start undisturbed. */
const GIT_REFRESH_DELAY_MS = 250

/** Starts a new thread in a project: in its folder, in an existing worktree, or in a new one. */
export async function launchProjectSubmission(
  project: Project,
  submission: ProjectSubmission,
  options: SubmissionOptions = {},
): Promise<SubmissionOutcome> {
  refuseWhenOffline(project)
  rememberDraftConfig(project, submission)
  const identity = newThreadIdentity(project, submission.threadId)
  // Outside of projects, there is no repository to create a worktree from.
  const { existingWorktreePath: worktreePath, worktreeBranch } = isHomeProject(project)
    ? noWorktree
    : submission

  if (!worktreePath && worktreeBranch) {
    const launch = await launchInNewWorktree(project, { ...submission, worktreeBranch }, identity, options)
    if (launch.outcome === 'cancelled') return 'cancelled'
    if (launch.worktreePath) setUpNewWorktree(project, launch.worktreePath)
    setTimeout(() => refreshGitStatus(project.id), GIT_REFRESH_DELAY_MS)
    return 'accepted'
  }

  const outcome = await createAndLaunchThread({
    ...submission,
    ...identity,
    ...options,
    project,
    worktreePath,
    worktreeBranch,
  })
  if (outcome === 'cancelled') return 'cancelled'
  if (worktreePath) {
    watchProjectWorktree(project, worktreePath)
    refreshGitStatus(project.id)
  }
  return 'accepted'
}

function refuseWhenOffline(project: Project): void {
  if (!isProjectHostOffline(project)) return
  const error = new Error(t("The project's host is offline. Connect to it, then start the thread."))
  const shown = toast.danger(error.message)
  withdrawOnceReached(() => toast.close(shown))
  markErrorAlreadyShown(error)
  throw error
}

/** Stores the agent and options of a new thread as defaults for the project's next draft, on every device. */
function rememberDraftConfig(
  project: Project,
  { agentKind, config: launched, presentationMode, worktreeIsNewBranch }: ProjectSubmission,
) {
  const { lastDraftConfig: last } = project
  // In a terminal, the user sets the options in the agent's own interface, so this window doesn't know them.
  // Keep the options that were last chosen for a chat, including permissions, as the defaults for the next
  // chat.
  const chosen = last?.agentKind === agentKind ? last : { model: '' }
  const config = presentationMode === 'terminal' ? chosen : launched
  const worktreeMode = !isHomeProject(project) && worktreeIsNewBranch === true
  const draftConfig = launchDraftConfig({ agentKind, config, worktreeMode })
  useAppStore.getState().updateProjectDraftConfig(project.id, draftConfig)
  setProjectDraftConfigOnHost(project.id, draftConfig)
}

function newThreadIdentity(project: Project, threadId?: string): Partial<ThreadRowIdentity> {
  const host = ports.owningHostAdapter(project)
  return host ? host.projectThreadRow(threadId ?? crypto.randomUUID()) : { threadId }
}

function refreshGitStatus(projectId: string): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (project) void refreshProjectGitStatus(project, 'manual', 'full')
}
