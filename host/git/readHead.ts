import { HostError } from '../http/hostError.ts'
import { git, runGit } from './git.ts'
import { readBranchFromFile, requireRepository } from './repository.ts'
import { unfinishedCommand } from './unfinished.ts'

export type Head = {
  /** Empty if no branch is checked out. */
  branch: string
  /** Missing before the first commit. */
  commit?: string
  /**
   * The branch that this branch tracks, usually a remote one. Empty if there is none, or if it was deleted.
   */
  tracking: string
  ahead: number
  behind: number
}

/** Returns how far a branch is ahead of and behind the one it tracks. */
export async function readTracking(folder: string, branch: string): Promise<Head> {
  const fields = ['objectname', 'upstream:short', 'upstream:track,nobracket'].map((field) => `%(${field})`)
  const format = `--format=${fields.join('%00')}`
  const line = (await git(folder, ['for-each-ref', format, `refs/heads/${branch}`])).trimEnd()
  const [commit, tracking = '', track = ''] = line.split('\0')
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(track)?.[1] ?? 0)
  return {
    branch,
    ...(commit && { commit }),
    tracking: track === 'gone' ? '' : tracking,
    ahead: count('ahead'),
    behind: count('behind'),
  }
}

/**
 * Counts the commits that a push would send. `ahead` is too high for branches that are pushed
 * elsewhere: to a fork while they track the original, or under their own name while they track the
 * branch that they were created from.
 */
export async function countUnpushed(folder: string, { branch, tracking, ahead }: Head, remotes: number) {
  if (ahead === 0 || (remotes === 1 && tracking.endsWith(`/${branch}`))) return ahead
  // Ask for the remote to which the branch is pushed. `@{push}` would name the pushed branch itself, but Git
  // refuses to resolve it if the branch is pushed elsewhere than it is pulled from.
  const to = (
    await git(folder, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`])
  ).trim()
  if (tracking === `${to}/${branch}`) return ahead
  const range = ['HEAD', '--not', '@{upstream}', `refs/remotes/${to}/${branch}`]
  const { exitCode, output } = await runGit(folder, ['rev-list', '--count', ...range, '--'])
  // If Git fails, the branch was never pushed to this remote. Then count the commits that the tracked branch
  // lacks.
  return exitCode === 0 ? Number(output.toString('utf8')) : ahead
}

/** Whether a branch without an upstream was pushed completely. Agents often push without setting one. */
export async function isPushedUntracked(folder: string, branch: string, remote: string): Promise<boolean> {
  const range = ['HEAD', '--not', `refs/remotes/${remote}/${branch}`]
  const { exitCode, output } = await runGit(folder, ['rev-list', '--max-count=1', ...range, '--'])
  return exitCode === 0 && output.length === 0
}

/** Returns an empty string if no branch is checked out. */
export async function currentBranch(folder: string): Promise<string> {
  const branch = await readBranchFromFile(await requireRepository(folder))
  if (branch !== undefined) return branch
  const { output } = await runGit(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
  return output.toString('utf8').trim()
}

export async function requireCurrentBranch(folder: string): Promise<string> {
  const branch = await currentBranch(folder)
  if (branch !== '') return branch
  // During a rebase, no branch is checked out, and Git refuses to switch to one. So explain how to finish the
  // rebase.
  const sentence =
    (await unfinishedCommand(folder)) === 'rebase'
      ? 'A rebase is in progress here. Let an agent finish it, or run git rebase --continue in a terminal.'
      : 'No branch is checked out. Switch to a branch first.'
  throw new HostError(409, 'detached_head', sentence)
}
