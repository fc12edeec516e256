import { git, gitSucceeds } from '../git/git.ts'
import { readBranchNote } from '../git/worktreeOwner.ts'

type OwnWork = {
  /** The commit to which the agent's changes are compared. */
  base: string
  /** The last commit that the agent has made itself. */
  last: string
}

/**
 * Finds the commits that a candidate has made itself. After a conflict, an agent merges the base branch into
 * its own. Those changes aren't the candidate's work, and no reason to judge it again.
 */
export async function readOwnWork(folder: string, branch: string, baseCommit: string): Promise<OwnWork> {
  const source = await readBranchNote(folder, branch, 'source')
  const head = (await git(folder, ['rev-parse', 'HEAD'])).trim()
  const range = ['log', '--first-parent', '--format=%H %P', `${baseCommit}..HEAD`]
  const commits = (await git(folder, range)).split('\n').filter(Boolean)
  let base: string | undefined
  let last: string | undefined
  for (const [id, , merged] of commits.map((line) => line.split(' '))) {
    const isOfBase =
      source !== undefined &&
      merged !== undefined &&
      (await gitSucceeds(folder, ['merge-base', '--is-ancestor', merged, `refs/heads/${source}`]))
    if (isOfBase) base ??= merged
    else last ??= id
    if (base !== undefined && last !== undefined) break
  }
  return { base: base ?? baseCommit, last: last ?? (commits.length > 0 ? baseCommit : head) }
}
