import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { endGroup, endWithHost, OWN_GROUP } from '../processGroup.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { runGit } from './git.ts'
import { readTracking } from './readHead.ts'
import { findWorktree, removeWorktree } from './worktrees.ts'

type Options = {
  path: string
  cleanupScript: string | undefined
  /** What runs it on Windows. */
  windowsShell?: string
  onCleanupFailed: () => void
  hasPullRequest: boolean
}

const CLEANUP_LIMIT_MS = 30_000

/** Removes a worktree that nobody works in any more, and its branch. One that is gone already counts as removed. */
export async function retireWorktree(folder: string, options: Options): Promise<void> {
  const { path, cleanupScript, hasPullRequest } = options
  if (!existsSync(path)) {
    if (existsSync(folder)) await runGit(folder, ['worktree', 'prune'])
    return
  }
  const worktree = await findWorktree(folder, path)
  if (!worktree || worktree.isMain) return
  if (cleanupScript?.trim() && !(await runCleanupScript(cleanupScript, path, options.windowsShell)))
    options.onCleanupFailed()
  await inCheckoutQueue(folder, async () => {
    await removeWorktree(folder, { path, force: true, deleteBranch: false })
    const { branch } = worktree
    if (branch === '') return
    // A branch that was pushed may have an open pull request too. Git then keeps it if commits would be lost.
    const isShared = hasPullRequest || (await readTracking(folder, branch)).tracking !== ''
    await runGit(folder, ['branch', isShared ? '-d' : '-D', '--', branch])
  })
}

/** Whether it succeeded. Like a project's other scripts it is bash, whatever the user's shell, and stops at a failure. */
function runCleanupScript(script: string, cwd: string, windowsShell = 'powershell.exe'): Promise<boolean> {
  const env = userEnvironment()
  const options = { cwd, env, stdio: 'ignore', windowsHide: true, ...OWN_GROUP } as const
  const child =
    process.platform === 'win32'
      ? spawn(script, { ...options, shell: windowsShell })
      : spawn('bash', ['-c', `set -e\n${script.replaceAll('\r\n', '\n')}`], options)
  endWithHost(child)
  return new Promise((resolve) => {
    const end = (outcome?: unknown) => {
      clearTimeout(limit)
      endGroup(child)
      resolve(outcome === 0)
    }
    const limit = setTimeout(end, CLEANUP_LIMIT_MS)
    child.once('exit', end).once('error', end)
  })
}
