import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { git, runGit } from './git.ts'
import { requireRepository } from './repository.ts'
import { unfinishedCommand } from './unfinished.ts'

export type Head = {
  /** Empty while no branch is checked out. */
  branch: string
  /** Absent before the first commit. */
  commit?: string
  /** The remote's branch that the branch follows; empty when there is none, or it is gone. */
  tracking: string
  ahead: number
  behind: number
}

/** How far a branch is from the one it tracks. */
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
 * What a push would bring. Who follows the original and pushes to a fork stays ahead of the first, however often they push, and
 * so does a branch that has its own place at the remote and follows the one that it was begun at.
 */
export async function countUnpushed(folder: string, { branch, tracking, ahead }: Head, remotes: number) {
  if (ahead === 0 || (remotes === 1 && tracking.endsWith(`/${branch}`))) return ahead
  // Not `@{push}`, which git refuses to resolve as soon as the two are different.
  const to = (
    await git(folder, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`])
  ).trim()
  if (tracking === `${to}/${branch}`) return ahead
  const range = ['HEAD', '--not', '@{upstream}', `refs/remotes/${to}/${branch}`]
  const { exitCode, output } = await runGit(folder, ['rev-list', '--count', ...range, '--'])
  // Nothing was pushed there yet.
  return exitCode === 0 ? Number(output.toString('utf8')) : ahead
}

/** Agents often push without setting an upstream, to which git would compare. */
export async function isPushedUntracked(folder: string, branch: string, remote: string): Promise<boolean> {
  const range = ['HEAD', '--not', `refs/remotes/${remote}/${branch}`]
  const { exitCode, output } = await runGit(folder, ['rev-list', '--max-count=1', ...range, '--'])
  return exitCode === 0 && output.length === 0
}

/** Empty while no branch is checked out. */
export async function currentBranch(folder: string): Promise<string> {
  const { gitDir } = await requireRepository(folder)
  const head = await readForeignText(join(gitDir, 'HEAD'))
  const branch = /^ref: refs\/heads\/(.+)$/m.exec(head)?.[1] ?? ''
  if (branch !== '.invalid') return branch
  // Repositories that keep their references in a table have this placeholder there, and git must be asked.
  const { output } = await runGit(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
  return output.toString('utf8').trim()
}

export async function requireCurrentBranch(folder: string): Promise<string> {
  const branch = await currentBranch(folder)
  if (branch !== '') return branch
  // A commit during a rebase is only one of its steps, which nothing else here tells.
  const sentence =
    (await unfinishedCommand(folder)) === 'rebase'
      ? 'A rebase is under way here. Have an agent finish it, or run git rebase --continue in a terminal.'
      : 'No branch is checked out. Switch to a branch first.'
  throw new HostError(409, 'detached_head', sentence)
}
