import { hasBranch, listBranches } from './branches.ts'
import { checkRef } from './checkNames.ts'
import { git } from './git.ts'
import { withSecondLook } from './withSecondLook.ts'
import { readBranchNote } from './worktreeOwner.ts'

export type SourceBranch = { sourceBranch?: string; commitsAhead?: number; sourceAhead?: number }

/** The branch that a worktree's branch came from and will return to, and how far the two have moved apart. */
export async function readSourceBranch(
  folder: string,
  branch: string,
  preferred?: string,
): Promise<SourceBranch> {
  checkRef(branch)
  return withSecondLook(() => compareWithSource(folder, branch, preferred))
}

async function compareWithSource(folder: string, branch: string, preferred?: string): Promise<SourceBranch> {
  const sourceBranch = await findSource(folder, branch, preferred)
  if (sourceBranch === undefined || !(await hasBranch(folder, branch))) return {}
  const range = `refs/heads/${sourceBranch}...refs/heads/${branch}`
  const counts = await git(folder, ['rev-list', '--left-right', '--count', range, '--'])
  const [sourceAhead = 0, commitsAhead = 0] = counts.trim().split('\t').map(Number)
  return { sourceBranch, commitsAhead, sourceAhead }
}

async function findSource(folder: string, branch: string, preferred?: string): Promise<string | undefined> {
  const noted = [preferred && checkRef(preferred), await readBranchNote(folder, branch, 'source')]
  for (const name of noted) if (name && name !== branch && (await hasBranch(folder, name))) return name
  // Branches that were made elsewhere most likely came from the main one.
  const { defaultBranch } = await listBranches(folder, { includeRemote: true })
  return defaultBranch !== branch && (await hasBranch(folder, defaultBranch)) ? defaultBranch : undefined
}
