import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import { openNewThreadInWorktree } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { addProjectWorktree } from '../../threads/actions/worktrees/addProjectWorktree.ts'
import { deleteWorktreeGroup } from '../../threads/actions/worktrees/deleteWorktreeGroup.ts'
import { generateWorktreeBranchName } from '../../threads/actions/worktrees/generateWorktreeBranchName.ts'
import { setUpNewWorktree } from '../../threads/actions/worktrees/worktreeSetup.ts'
import type { PickerBranch } from './listPickerBranches.ts'

/* The chores of the branch picker. Each says itself what failed. */

/** With the worktrees and the status, which say where the branches are checked out. */
export async function refreshProjectBranches(projectId: string): Promise<void> {
  const projectLocation = getProject(projectId)?.location
  if (!projectLocation) return
  const snapshot = await callHost('gitProjectSnapshot', { projectLocation, includeGhCheck: false })
  const { status, branches, worktrees } = snapshot
  useGitStatusStore.getState().setProjectSnapshot(projectId, { status, branches, worktrees })
}

export async function switchProjectBranch(
  projectId: string,
  branch: string,
  createNew: boolean,
): Promise<void> {
  const projectLocation = getProject(projectId)?.location
  if (!projectLocation) return
  await callHost('gitSwitchBranch', { projectLocation, branch, createNew }).catch(showFailure)
  ignoreFailure(refreshProjectBranches(projectId))
}

export async function moveBranchToWorktree(projectId: string, currentBranch: string): Promise<void> {
  const project = getProject(projectId)
  if (!project) return
  const branch = generateWorktreeBranchName()
  try {
    const { path, changesTransferred } = await addProjectWorktree(project, {
      branch,
      createBranch: true,
      startPoint: currentBranch,
      transferUncommitted: true,
      keepChangesInSource: false,
    })
    ignoreFailure(refreshProjectBranches(projectId))
    setUpNewWorktree(project, path)
    openNewThreadInWorktree(projectId, path, branch)
    if (changesTransferred === false)
      toast.danger(t('The worktree {branch} was created, but the changes stayed behind.', { branch }))
    else toast.success(t('Moved the changes from {currentBranch} to {branch}.', { branch, currentBranch }))
  } catch (error) {
    showFailure(error)
  }
}

type Deletion = { branch: PickerBranch; worktreePath: string | undefined; threadIds: readonly string[] }

/** Asks first. A worktree takes its threads along. */
export async function deleteBranchOrWorktree(
  projectId: string,
  deletion: Deletion,
  onStart: () => void,
): Promise<void> {
  const { branch, worktreePath, threadIds } = deletion
  const projectLocation = getProject(projectId)?.location
  const isConfirmed = await askToConfirm({
    title: t(worktreePath ? 'Delete worktree?' : 'Delete branch?'),
    body: describeDeletion(deletion),
    confirmLabel: t(worktreePath ? 'Delete worktree' : 'Delete branch'),
  })
  if (!isConfirmed || !projectLocation) return
  if (worktreePath) return deleteWorktreeGroup(projectId, worktreePath, threadIds)
  onStart()
  const remote = branch.isRemote ? branch.remote : undefined
  await callHost('gitDeleteBranch', {
    projectLocation,
    branch: branch.name,
    force: true,
    ...(remote && { remote }),
  }).catch(showFailure)
  await refreshProjectBranches(projectId).catch(() => undefined) // The old list stays.
}

function describeDeletion({
  branch: { name, isRemote, remote = '' },
  worktreePath,
  threadIds,
}: Deletion): string {
  if (isRemote) return t('This deletes {name} on {remote}, for everyone.', { name, remote })
  if (!worktreePath)
    return t("This deletes the local branch {name}, with commits that weren't merged.", { name })
  return t(
    '{count, plural, =0 {This deletes the worktree of {name}.} one {This deletes the worktree of {name} and its thread.} other {This deletes the worktree of {name} and its # threads.}}',
    { name, count: threadIds.length },
  )
}
