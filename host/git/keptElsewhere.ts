import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { findCheckout, requireRepository } from './repository.ts'
import { readBranchNote } from './worktreeOwner.ts'

/** The refs that users know as branches and tags. */
export const PLACES = ['refs/heads', 'refs/remotes', 'refs/tags']

/** Whether the commit is on any branch or tag. */
export async function isOnAnyRef(folder: string, commit: string): Promise<boolean> {
  return (await git(folder, ['for-each-ref', '--count=1', `--contains=${commit}`, ...PLACES])) !== ''
}

/**
 * Whether the remotes have all commits of this repository, and nothing in it is uncommitted, so that no work
 * would be lost with it. Ignored files don't count.
 */
export async function isPlainClone(folder: string): Promise<boolean> {
  // If the folder isn't a repository, Git would check the repository around it instead.
  if (!(await findCheckout(folder))) return false
  if ((await git(folder, ['remote'])) === '') return false
  if (await hasChanges(folder)) return false
  return isPushed(folder, '--all')
}

/**
 * Whether there are uncommitted changes. Includes new files and changes in submodules, which
 * the user's settings may hide.
 */
export async function hasChanges(folder: string): Promise<boolean> {
  const status = ['status', '--porcelain', '--untracked-files=normal', '--ignore-submodules=none']
  return (await git(folder, status)) !== ''
}

/** Whether the remotes have all commits on local branches, and also the given commits. */
export async function isPushed(folder: string, commits: string): Promise<boolean> {
  if (await isReached(folder, commits)) return true
  // In the clone of a single branch, Git has no record of the remote's other branches, so ask the remote.
  const input = await listRemoteTips(folder)
  // The remotes may have commits that were never fetched here. Without `--ignore-missing`, Git would fail
  // because of these.
  return input !== '' && isReached(folder, commits, ['--ignore-missing', '--stdin'], { input })
}

/** Whether the remotes have this commit. Other commits may still be unpushed. */
export async function isCommitPushed(folder: string, commit: string): Promise<boolean> {
  const not = ['--not', ...(await listShallow(folder)), '--remotes']
  if ((await git(folder, ['rev-list', '--max-count=1', commit, ...not])) === '') return true
  const input = await listRemoteTips(folder)
  const args = ['rev-list', '--max-count=1', '--ignore-missing', '--stdin', commit, ...not]
  return input !== '' && (await git(folder, args, { input })) === ''
}

async function isReached(
  folder: string,
  commits: string,
  more: readonly string[] = [],
  options?: { input: string },
): Promise<boolean> {
  const first = ['rev-list', '--max-count=1', ...more]
  const not = ['--not', ...(await listShallow(folder)), '--remotes']
  // A tag doesn't prove that a branch was pushed, since releases are often tagged before they are pushed.
  if ((await git(folder, [...first, '--branches', ...not], options)) !== '') return false
  // The given commits also count as pushed if only a tag contains them. This is the case in the clone of a
  // single tag, because none of the remote's branches was fetched.
  return (await git(folder, [...first, commits, ...not, '--tags'], options)) === ''
}

/**
 * Returns the commits at which a shallow clone ends. They came from the remote, so they count as pushed, even
 * if the remote's branches have moved on since the clone.
 */
async function listShallow(folder: string): Promise<string[]> {
  const { commonDir } = await requireRepository(folder)
  const list = await readForeignText(join(commonDir, 'shallow')).catch(() => '')
  return list.split('\n').filter(Boolean)
}

/** How long a remote may be silent. Short, because a merge waits for the answer. */
const MAX_REMOTE_SILENCE_MS = 15_000

/** Returns the branches and tags of all remotes that respond, as commits for `rev-list` to exclude. */
async function listRemoteTips(folder: string): Promise<string> {
  const remotes = (await git(folder, ['remote'])).split('\n').filter(Boolean)
  const options = { maxSilenceMs: MAX_REMOTE_SILENCE_MS }
  const lists = await Promise.all(
    remotes.map((remote) =>
      git(folder, ['ls-remote', '--heads', '--tags', '--', remote], options).catch(() => ''),
    ),
  )
  return lists.join('').replace(/^(\w+)\t.*$/gm, '^$1')
}

/**
 * Whether a branch can be deleted without loss, because another branch or a tag contains its commits, or a
 * merge has taken over its changes.
 */
export async function isKeptElsewhere(folder: string, branch: string): Promise<boolean> {
  const own = `refs/heads/${branch}`
  const listRefs = async (...args: string[]) =>
    (await git(folder, ['for-each-ref', '--format=%(refname)', ...args])).split('\n').filter(Boolean)
  if ((await listRefs(`--contains=${own}`, ...PLACES)).some((ref) => ref !== own)) return true
  const source = await readBranchNote(folder, branch, 'source')
  const targets = await listRefs(
    ...(source ? [`refs/heads/${source}`, `refs/remotes/*/${source}`] : []),
    'refs/remotes/*/HEAD',
  )
  for (const target of targets) if (await hasTakenOver(folder, target, own)) return true
  return false
}

/**
 * Whether the target branch contains the branch's changes in other commits. Forges can squash a branch into a
 * single commit, or copy its commits.
 */
async function hasTakenOver(folder: string, target: string, branch: string): Promise<boolean> {
  const base = (await runGit(folder, ['merge-base', target, branch])).output.toString().trim()
  if (base === '') return false
  const squash = ['commit-tree', `${branch}^{tree}`, '-p', base, '-m', 'squashed']
  const squashed = (await git(folder, squash, { env: OWN_IDENTITY })).trim()
  // If the branch's changes cancel each other out, the squashed commit is empty. Git would report it as
  // already merged if the target has any empty commit. So only compare the branch's own commits then.
  const isReverted = await gitSucceeds(folder, ['diff', '--quiet', base, branch])
  for (const commit of isReverted ? [branch] : [squashed, branch]) {
    const missing = await git(folder, ['cherry', target, commit])
    if (missing !== '' && !/^\+/m.test(missing)) return true
  }
  return false
}
