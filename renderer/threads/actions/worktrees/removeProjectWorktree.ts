import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { errorText } from '../../../frame/text/errorText.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { worktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { showGitError } from '../../../git/gitErrors.ts'
import { useDeleteDialogStore } from '../removal/useDeleteDialogStore.ts'
import { forgetWorktreeState } from './forgetWorktreeState.ts'
import { worktreeBranchForPath } from './worktreeBranchForPath.ts'
import { cancelWorktreeOperations, worktreeOperationKey } from './worktreeOperations.ts'
import { reportCleanupFailure } from '../../../terminal/shell/reportCleanupFailure.ts'
import { runCleanupShell } from '../../../terminal/shell/runShellScript.ts'
import { newShellId } from '../../../terminal/shell/shellTabs.ts'

export type WorktreeRemoval = {
  /** The branch to delete if the worktree's git state isn't known here. */
  branchHint?: string | undefined
  /** Set if the branch existed before the worktree, so that it isn't deleted. */
  keepsBranch?: boolean
  /**
   * The owner of the worktree to remove. If another worktree now exists in the same place, its owner differs,
   * and the host refuses to remove it.
   */
  expectedOwnerToken?: string | undefined
}

/** Removes a worktree and its branch. Returns whether that succeeded, and shows the error if not. */
export async function removeProjectWorktree(
  project: Project,
  worktreePath: string,
  { branchHint, keepsBranch = false, expectedOwnerToken }: WorktreeRemoval = {},
): Promise<boolean> {
  const branch = worktreeBranchForPath(project.id, worktreePath) || branchHint
  // Look up now whether the branch was merged, because the store forgets the pull request once the host
  // reports the removal.
  const force = branch !== undefined && isMerged(project.id, worktreePath, branch)
  await runWorktreeCleanup(project, worktreePath)
  const owner = expectedOwnerToken ? { expectedOwnerToken } : {}
  try {
    await callHost('gitRemoveWorktree', {
      projectLocation: project.location,
      path: worktreePath,
      force: true,
      deleteBranch: false,
      ...(branch && { expectedBranch: branch }),
      ...owner,
    })
  } catch (error) {
    if (!hasCode(error, 'not_found')) {
      showFailure(error, { title: t("The worktree couldn't be removed.") })
      return false
    }
  }
  return !branch || keepsBranch || deleteLocalBranch(project, { branch, force, ...owner })
}

/**
 * Whether the branch was merged completely by its pull request. Git can't tell until the merge has been
 * fetched.
 */
function isMerged(projectId: string, worktreePath: string, branch: string): boolean {
  const { prData, branches } = useGitStatusStore.getState()
  const pullRequest = prData[worktreeKey(projectId, worktreePath)]
  const local = branches[projectId]?.branches.find(({ name, isRemote }) => name === branch && !isRemote)
  return pullRequest?.state === 'merged' && pullRequest.headSha === local?.commit
}

/**
 * Deletes a local branch. If its commits would be lost, keeps the branch and asks the user, unless `force` is
 * set.
 */
export async function deleteLocalBranch(
  project: Project,
  request: { branch: string; force: boolean; expectedOwnerToken?: string },
): Promise<boolean> {
  const { branch } = request
  try {
    await callHost('gitDeleteBranch', { projectLocation: project.location, ...request })
  } catch (error) {
    if (hasCode(error, 'branch_not_merged')) {
      useDeleteDialogStore.getState().setDialog({
        kind: 'branch-unmerged',
        projectId: project.id,
        worktreeBranch: branch,
        error: errorText(error),
      })
      return false
    }
    if (!hasCode(error, 'not_found')) {
      showGitError(error)
      return false
    }
  }
  await refreshBranches(project)
  return true
}

/** Deletes an unmerged branch after the user has confirmed that. */
export async function forceDeleteBranch(projectId: string, branch: string): Promise<boolean> {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (!project) return false
  try {
    await callHost('gitDeleteBranch', { projectLocation: project.location, branch, force: true })
  } catch (error) {
    showGitError(error)
    return false
  }
  await refreshBranches(project)
  return true
}

/**
 * Reads the project's branches again. Never rejects, because this is repeated with the project's next change.
 */
export async function refreshBranches({ id, location }: Project): Promise<void> {
  try {
    const branches = await callHost('gitListBranches', { projectLocation: location, includeRemote: true })
    useGitStatusStore.getState().setBranches(id, branches)
  } catch {
    // If the branches can't be read, keep the old list.
  }
}

/**
 * Prepares a worktree for its removal: runs the project's cleanup script, and closes the worktree's
 * terminals. Never rejects.
 */
export async function runWorktreeCleanup(project: Project, worktreePath: string): Promise<void> {
  cancelWorktreeOperations(worktreeOperationKey(project, worktreePath))
  const script = project.scripts?.cleanupScript
  if (script) {
    const shellId = newShellId()
    const location = locationAtPath(project.location, worktreePath)
    // The worktree must be removed even if the script fails.
    const exitCode = await runCleanupShell(shellId, location, script).catch(() => -1)
    if (exitCode !== 0) reportCleanupFailure(project.name)
  }
  forgetWorktreeState(project.id, worktreePath, project.remoteServerId)
}

/**
 * Whether the error has this code. The message isn't searched, because it may contain the output of git and
 * of the user's own programs.
 */
function hasCode(error: unknown, code: string): boolean {
  return isRecord(error) && error.code === code
}
