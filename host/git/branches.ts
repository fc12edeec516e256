import type { BranchList } from '../../renderer/contracts/records/gitStatus.ts'
import { HostError } from '../http/hostError.ts'
import { checkRef, checkRemote } from './checkNames.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { readRemotes } from './remotes.ts'
import { requireRepository } from './repository.ts'
import { requireOwner } from './worktreeOwner.ts'

/** Local branches first, each kind with its latest work on top. */
export async function listBranches(folder: string, options: { includeRemote: boolean }): Promise<BranchList> {
  const repository = await requireRepository(folder)
  const format = ['refname', 'objectname', 'HEAD', 'symref'].map((field) => `%(${field})`).join('%00')
  const kinds = options.includeRemote ? ['refs/heads', 'refs/remotes'] : ['refs/heads']
  const [remotes, current, ...lists] = await Promise.all([
    readRemotes(repository),
    currentBranch(folder),
    ...kinds.map((kind) =>
      git(folder, ['for-each-ref', '--sort=-committerdate', `--format=${format}`, kind]),
    ),
  ])
  let defaultBranch = ''
  const branches = lists
    .flatMap((list) => list.split('\n'))
    .flatMap((line): BranchList['branches'] => {
      const [ref = '', commit = '', head, target = ''] = line.split('\0')
      const local = withoutStart(ref, 'refs/heads/')
      if (local !== undefined) return [{ name: local, current: head === '*', commit, isRemote: false }]
      const path = withoutStart(ref, 'refs/remotes/')
      const remote = remotes.find(({ name }) => path?.startsWith(`${name}/`))?.name
      if (path === undefined || remote === undefined) return []
      // `origin/HEAD` is no branch: it says which one the remote shows first.
      if (target !== '') {
        if (remote === 'origin' || defaultBranch === '')
          defaultBranch = withoutStart(target, `refs/remotes/${remote}/`) ?? ''
        return []
      }
      return [{ name: path.slice(remote.length + 1), current: false, commit, isRemote: true, remote }]
    })
  const has = (name: string) => branches.some((branch) => branch.name === name)
  return { current, defaultBranch: defaultBranch || (['main', 'master'].find(has) ?? current), branches }
}

/** Empty while no branch is checked out. */
export async function currentBranch(folder: string): Promise<string> {
  return (await runGit(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD'])).output.toString('utf8').trim()
}

export async function requireCurrentBranch(folder: string): Promise<string> {
  const branch = await currentBranch(folder)
  if (branch !== '') return branch
  throw new HostError(409, 'detached_head', 'No branch is checked out. Switch to a branch first.')
}

export const hasBranch = (folder: string, branch: string) =>
  gitSucceeds(folder, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`])

export type TrackingState = { branch: string; tracking: string; ahead: number; behind: number }

export async function switchBranch(
  folder: string,
  { branch, createNew }: { branch: string; createNew: boolean },
): Promise<TrackingState> {
  await git(folder, ['switch', '--quiet', ...(createNew ? ['--create'] : []), checkRef(branch)])
  return readTracking(folder, branch)
}

/** Where a branch stands to the one it tracks. */
export async function readTracking(folder: string, branch: string): Promise<TrackingState> {
  const format = '--format=%(upstream:short)%00%(upstream:track,nobracket)'
  const [tracking = '', track = ''] = (await git(folder, ['for-each-ref', format, `refs/heads/${branch}`]))
    .trim()
    .split('\0')
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(track)?.[1] ?? 0)
  return {
    branch,
    tracking: track === 'gone' ? '' : tracking,
    ahead: count('ahead'),
    behind: count('behind'),
  }
}

export async function deleteBranch(
  folder: string,
  options: {
    branch: string
    force: boolean
    remote?: string | undefined
    expectedOwnerToken?: string | undefined
  },
): Promise<void> {
  const { force, remote, expectedOwnerToken } = options
  const branch = checkRef(options.branch)
  if (remote !== undefined) {
    await git(folder, ['push', '--delete', '--', checkRemote(remote), `refs/heads/${branch}`])
    return
  }
  if (expectedOwnerToken !== undefined && (await hasBranch(folder, branch))) {
    await requireOwner(folder, branch, expectedOwnerToken)
  }
  await git(folder, ['branch', force ? '-D' : '-d', '--', branch])
}

function withoutStart(text: string, start: string): string | undefined {
  return text.startsWith(start) ? text.slice(start.length) : undefined
}
