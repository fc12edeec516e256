import type { BranchList } from '../../renderer/contracts/records/git/gitStatus.ts'
import { findRemoteBranch, hasBranch, listBranches } from './branches.ts'
import { checkRef } from './checkNames.ts'
import { git } from './git.ts'
import { retryOnce } from './retryOnce.ts'
import { readBranchNote } from './worktreeOwner.ts'

type Options = { preferred?: string; readBranches?: () => Promise<BranchList> }

export type SourceBranch = { sourceBranch?: string; commitsAhead?: number; sourceAhead?: number }

/**
 * Returns the branch that a worktree's branch was created from and will be merged into, and
 * how far the two have diverged.
 */
export async function readSourceBranch(
  folder: string,
  branch: string,
  options: Options = {},
): Promise<SourceBranch> {
  checkRef(branch)
  return retryOnce(async () => {
    for await (const sourceBranch of possibleSources(folder, branch, options)) {
      const counts = await compare(folder, sourceBranch, branch)
      if (counts) return { sourceBranch, ...counts }
    }
    return {}
  })
}

async function* possibleSources(
  folder: string,
  branch: string,
  { preferred, readBranches = () => listBranches(folder, { includeRemote: true }) }: Options,
): AsyncGenerator<string> {
  if (preferred) yield checkRef(preferred)
  const noted = await readBranchNote(folder, branch, 'source')
  if (noted) yield noted
  // If the host didn't create the branch, it most likely started from the main one.
  yield (await readBranches()).defaultBranch
}

/**
 * Returns undefined if one of the branches doesn't exist, or if both are the same. Whether they exist is only
 * checked after Git has failed, to save calls.
 */
async function compare(
  folder: string,
  source: string,
  branch: string,
): Promise<Pick<SourceBranch, 'commitsAhead' | 'sourceAhead'> | undefined> {
  if (source === branch) return undefined
  const countFrom = async (ref: string) => {
    const range = `${ref}...refs/heads/${branch}`
    const counts = await git(folder, ['rev-list', '--left-right', '--count', range, '--'])
    const [sourceAhead = 0, commitsAhead = 0] = counts.trim().split('\t').map(Number)
    return { commitsAhead, sourceAhead }
  }
  try {
    return await countFrom(`refs/heads/${source}`)
  } catch (error) {
    if (!(await hasBranch(folder, branch))) return undefined
    if (await hasBranch(folder, source)) throw error
    const remote = await findRemoteBranch(folder, source)
    return remote === undefined ? undefined : countFrom(`refs/remotes/${remote}`)
  }
}
