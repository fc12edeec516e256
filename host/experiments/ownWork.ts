import { git, gitSucceeds } from '../git/git.ts'
import { readBranchNote } from '../git/worktreeOwner.ts'

type OwnWork = {
  /** The commit that the candidate's changes are counted from. */
  base: string
  /** The candidate's last commit of its own. */
  last: string
}

/**
 * After a conflict, an agent merges the base branch into its own. What that brings is no work of the candidate, and a judge who has
 * seen the candidate before need not see it again.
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
