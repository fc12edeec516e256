import { requireReachableFolder } from '../files/silentFolders.ts'
import { placeIfTrusted } from '../trust/trustedPlace.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { isKeptElsewhere } from './keptElsewhere.ts'
import { runProjectScript } from './runProjectScript.ts'
import { runWithFreeBranch } from './runWithFreeBranch.ts'
import { findWorktree, type OnBranchKept, removeWorktree } from './worktrees.ts'

type Options = {
  path: string
  cleanupScript: string | undefined
  windowsShellPath: string
  onCleanupFailed: () => void
  onBranchKept: OnBranchKept
  onFilesLeft: (folder: string) => void
}

const CLEANUP_LIMIT_MS = 30_000

/**
 * Removes a worktree that is no longer used, and also its branch, unless commits would be lost. Does nothing
 * if the worktree no longer exists.
 */
export async function retireWorktree(folder: string, options: Options): Promise<void> {
  const { path, cleanupScript, windowsShellPath, onBranchKept } = options
  if ((await requireReachableFolder(path)) === 'missing') return
  const worktree = await findWorktree(folder, path)
  if (!worktree || worktree.isMain) return
  // The script follows the worktree's files. Nobody is there who could be asked whether they are trusted.
  const place = cleanupScript?.trim() ? await placeIfTrusted(path) : undefined
  const script = { cwd: place!, limitMs: CLEANUP_LIMIT_MS, windowsShellPath }
  if (place && !(await runProjectScript(cleanupScript!, script))) options.onCleanupFailed()
  await inCheckoutQueue(folder, async () => {
    const left = await removeWorktree(folder, { path, force: true, deleteBranch: false, onBranchKept })
    if (left) options.onFilesLeft(left)
    const { branch } = worktree
    if (branch === '') return
    if (await isKeptElsewhere(folder, branch)) await runWithFreeBranch(folder, ['branch', '-D', '--', branch])
    else onBranchKept(branch)
  })
}
