import { existsSync } from 'node:fs'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { runGit } from './git.ts'
import { readTracking } from './readHead.ts'
import { runProjectScript } from './runProjectScript.ts'
import { readBranchNote } from './worktreeOwner.ts'
import { findWorktree, removeWorktree } from './worktrees.ts'

type Options = {
  path: string
  cleanupScript: string | undefined
  windowsShellPath: string
  onCleanupFailed: () => void
  hasPullRequest: boolean
}

const CLEANUP_LIMIT_MS = 30_000

/** Removes a worktree that nobody works in any more, and its branch. One that is gone already counts as removed. */
export async function retireWorktree(folder: string, options: Options): Promise<void> {
  const { path, cleanupScript, hasPullRequest, windowsShellPath } = options
  if (!existsSync(path)) {
    if (existsSync(folder)) await runGit(folder, ['worktree', 'prune'])
    return
  }
  const worktree = await findWorktree(folder, path)
  if (!worktree || worktree.isMain) return
  const script = { cwd: path, limitMs: CLEANUP_LIMIT_MS, windowsShellPath }
  if (cleanupScript?.trim() && !(await runProjectScript(cleanupScript, script))) options.onCleanupFailed()
  await inCheckoutQueue(folder, async () => {
    await removeWorktree(folder, { path, force: true, deleteBranch: false })
    const { branch } = worktree
    if (branch === '') return
    // One that was pushed may have an open pull request, and one that wasn't made with a worktree is the user's own: an
    // agent may only have looked at it there. Git then keeps it if commits would be lost.
    const isShared = hasPullRequest || (await readTracking(folder, branch)).tracking !== ''
    const isOwn = (await readBranchNote(folder, branch, 'source')) !== undefined
    await runGit(folder, ['branch', isOwn && !isShared ? '-D' : '-d', '--', branch])
  })
}
