import { HostError } from '../http/hostError.ts'
import { git, runGit } from './git.ts'

/*
 * What the host notes about a branch that it made. It stands in the branch's own settings, so git forgets it with
 * the branch.
 */

type Note = 'owner' | 'source'

export async function noteOnBranch(folder: string, branch: string, note: Note, value: string): Promise<void> {
  await git(folder, ['config', '--local', key(branch, note), value])
}

export async function readBranchNote(
  folder: string,
  branch: string,
  note: Note,
): Promise<string | undefined> {
  const { exitCode, output } = await runGit(folder, [
    'config',
    '--local',
    '--null',
    '--get',
    key(branch, note),
  ])
  return exitCode === 0 ? output.toString('utf8').replace(/\0$/, '') : undefined
}

/** Refuses to touch what another program or person has made under the same name meanwhile. */
export async function requireOwner(folder: string, branch: string, token: string): Promise<void> {
  if ((await readBranchNote(folder, branch, 'owner')) === token) return
  throw new HostError(
    409,
    'worktree_owner_changed',
    `The branch "${branch}" belongs to somebody else by now.`,
  )
}

const key = (branch: string, note: Note) => `branch.${branch}.quorvane-${note}`
