import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { beginStatusRead } from '../../state/git/beginStatusRead.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import { openNewThreadInWorktree } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { addProjectWorktree } from '../../threads/actions/worktrees/addProjectWorktree.ts'
import { deleteWorktreeIfAgreed } from '../../threads/actions/worktrees/deleteWorktreeWithThreads.ts'
import { generateWorktreeBranchName } from '../../threads/actions/worktrees/generateWorktreeBranchName.ts'
import { warnOfSubmodules } from '../../threads/actions/worktrees/warnOfSubmodules.ts'
import { deleteLocalBranch } from '../../threads/actions/worktrees/removeProjectWorktree.ts'
import { setUpNewWorktree } from '../../threads/actions/worktrees/worktreeSetup.ts'
import type { PickerBranch } from './listPickerBranches.ts'

/*
 * The actions of the branch picker. Each shows its own errors, except for `refreshProjectBranches`, which
 * rejects.
 */

/**
 * Reloads the project's branches. Also reloads its worktrees and git status, because these say where each
 * branch is checked out.
 */
export async function refreshProjectBranches(projectId: string): Promise<void> {
  const projectLocation = getProject(projectId)?.location
  if (!projectLocation) return
  const isNewest = beginStatusRead()
  const snapshot = await callHost('gitProjectSnapshot', { projectLocation, includeGhCheck: false })
  const { status, branches, worktrees } = snapshot
  useGitStatusStore
    .getState()
    .setProjectSnapshot(projectId, { branches, worktrees, ...(status && isNewest(projectId) && { status }) })
}

export async function moveBranchToWorktree(projectId: string, currentBranch: string): Promise<void> {
  const project = getProject(projectId)
  if (!project) return
  const branch = generateWorktreeBranchName()
  const { view } = useAppStore.getState()
  const stopWatching = watchWriting()
  try {
    const { path, changesTransferred, submodulesLeft } = await addProjectWorktree(project, {
      branch,
      createBranch: true,
      startPoint: currentBranch,
      transferUncommitted: true,
      keepChangesInSource: false,
    })
    ignoreFailure(refreshProjectBranches(projectId))
    setUpNewWorktree(project, path)
    // Creating the worktree takes a while. If the user has begun to type in the current thread, don't open
    // the new one: they would continue typing there, and send only half of their text.
    const isWritingToThread = stopWatching() && view.kind === 'thread'
    if (useAppStore.getState().view === view && !isWritingToThread)
      openNewThreadInWorktree(projectId, path, branch)
    if (changesTransferred === false)
      toast.danger(t("The worktree {branch} was created, but the changes weren't moved.", { branch }))
    else toast.success(t('Moved the changes from {currentBranch} to {branch}.', { branch, currentBranch }))
    warnOfSubmodules(submodulesLeft)
  } catch (error) {
    showFailure(error)
  } finally {
    stopWatching()
  }
}

/**
 * Watches whether the user types anything, also in a terminal. The returned function ends the watch and
 * returns the result.
 */
function watchWriting(): () => boolean {
  let hasWritten = false
  const watching = new AbortController()
  const options = { capture: true, signal: watching.signal }
  // Listen to both events: terminals consume the keys before there is a `beforeinput`, and on phones,
  // `keydown` doesn't report which key it was.
  addEventListener('keydown', ({ key }) => void (hasWritten ||= key.length === 1), options)
  addEventListener('beforeinput', () => void (hasWritten = true), options)
  return () => {
    watching.abort()
    return hasWritten
  }
}

type Deletion = { branch: PickerBranch; worktreePath: string | undefined; threads: readonly Thread[] }

/** Asks for confirmation first. Deleting a worktree also deletes its threads. */
export async function deleteBranchOrWorktree(
  projectId: string,
  { branch, worktreePath, threads }: Deletion,
  onStart: () => void,
): Promise<void> {
  const project = getProject(projectId)
  if (!project) return
  const { name, isRemote, remote = 'origin' } = branch
  if (worktreePath) return deleteWorktreeIfAgreed(project, worktreePath, { name, threads })
  const isConfirmed = await askToConfirm({
    title: t('Delete branch?'),
    body: isRemote
      ? t('This deletes {name} on {remote}, for everyone.', { name, remote })
      : t('This deletes the local branch {name}.', { name }),
    confirmLabel: t('Delete branch'),
  })
  if (!isConfirmed) return
  onStart()
  if (!isRemote) {
    // `force: false` asks the user again if commits would be lost.
    await deleteLocalBranch(project, { branch: name, force: false })
    return
  }
  const request = { projectLocation: project.location, branch: name, force: true, remote }
  await callHost('gitDeleteBranch', request).catch(showFailure)
  await refreshProjectBranches(projectId).catch(() => undefined) // On failure, keep the old list.
}
