import { useEffect } from 'react'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { targetPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/** The branch that the checkout's branch was created from, and how far the two have diverged. */
export function useSourceBranchInfo(
  target: ReviewTarget,
  status: GitStatusEntry | undefined,
  refreshKey: number,
) {
  const { project, worktreePath } = target
  // Use the project's folder, because the worktree may be removed during the call. Both have the same
  // branches.
  const projectLocation = project.location
  const branch = target.worktreeBranch ?? status?.branch
  const headSha = status?.headSha
  const key = targetPrKey(project.id, worktreePath)
  const preferred = useGitStatusStore(({ prData }) => prData[key]?.baseBranch)
  // Reload when any branch changes: a commit elsewhere in the repository may have moved the source branch.
  const branches = useGitStatusStore((state) => state.branches[project.id])

  useEffect(() => {
    if (!branch) return undefined
    let isWanted = true
    const request = { projectLocation, branch, ...(preferred && { sourceBranchOverride: preferred }) }
    void callHost('gitGetWorktreeSourceBranch', request)
      .catch(() => undefined)
      .then((answer) => {
        if (!isWanted) return
        const { sourceBranch = null, commitsAhead = 0, sourceAhead = 0 } = answer ?? {}
        useGitStatusStore.getState().setWorktreeSourceInfo(key, { sourceBranch, commitsAhead, sourceAhead })
      })
    return () => void (isWanted = false)
  }, [projectLocation, branch, key, preferred, headSha, branches, refreshKey])

  return useGitStatusStore(({ worktreeSourceInfo }) => (branch ? worktreeSourceInfo[key] : undefined))
}
