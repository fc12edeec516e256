import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { withActionPhase } from '../../../git/actions/runPanelAction.ts'
import { gitReviewPanelKey } from '../../../git/useGitReviewActionStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { isCreatingWorktree } from '../../../thread-pane/pane/useIsCreatingWorktree.ts'

/**
 * Moving uncommitted changes from the project's folder to a new worktree takes a while. Until it is done, git
 * review shows this and doesn't let the user commit them.
 */
export async function whileChangesMove<Result>(
  projectId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  let result!: Result
  const move = async () => void (result = await work())
  await withActionPhase({ storeKey: gitReviewPanelKey(projectId) }, 'moving-changes', move, { waits: true })
  return result
}

/**
 * Shows in git review that changes are being moved to a new thread's worktree, which its host is creating.
 */
export async function whileChangesMoveWithThread({ id, projectId }: Thread): Promise<void> {
  const isOnItsWay = () => {
    const thread = getThread(id)
    return thread !== undefined && isCreatingWorktree(thread)
  }
  await whileChangesMove(
    projectId,
    () =>
      new Promise<void>((resolve) => {
        if (!isOnItsWay()) return resolve()
        const stopWatching = useAppStore.subscribe(() => {
          if (isOnItsWay()) return
          stopWatching()
          resolve()
        })
      }),
  )
}
