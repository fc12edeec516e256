import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { findCheckout, requireRepository } from './repository.ts'
import { readBranchNote } from './worktreeOwner.ts'

/** Where what users call branches and tags is. */
export const PLACES = ['refs/heads', 'refs/remotes', 'refs/tags']

/** Whether any branch or tag leads to a commit. */
export async function isOnAnyRef(folder: string, commit: string): Promise<boolean> {
  return (await git(folder, ['for-each-ref', '--count=1', `--contains=${commit}`, ...PLACES])) !== ''
}

/** Whether a repository holds nothing but what came from its remotes, or went there. */
export async function isPlainClone(folder: string): Promise<boolean> {
  // Git would look at the repository around it.
  if (!(await findCheckout(folder))) return false
  if ((await git(folder, ['remote'])) === '') return false
  if (await hasChanges(folder)) return false
  return isPushed(folder, '--all')
}

/** Also new files and what submodules hold, which the user's settings may hide. */
export async function hasChanges(folder: string): Promise<boolean> {
  const status = ['status', '--porcelain', '--untracked-files=normal', '--ignore-submodules=none']
  return (await git(folder, status)) !== ''
}

/** Whether remotes have these commits, and those of all branches. */
export async function isPushed(folder: string, commits: string): Promise<boolean> {
  if (await isReached(folder, commits)) return true
  // Git keeps no note of what a clone of a single branch has pushed to another.
  const input = await listRemoteTips(folder)
  // Remotes also have what was never fetched.
  return input !== '' && isReached(folder, commits, ['--ignore-missing', '--stdin'], { input })
}

/** Whether remotes have this one, whatever else is new here. */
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
  // Whoever makes a release tags it before it is pushed.
  if ((await git(folder, [...first, '--branches', ...not], options)) !== '') return false
  // Of one that was cloned alone there is only the tag.
  return (await git(folder, [...first, commits, ...not, '--tags'], options)) === ''
}

/** Where the history ends that a remote has sent. Its branches may have moved on from there. */
async function listShallow(folder: string): Promise<string[]> {
  const { commonDir } = await requireRepository(folder)
  const list = await readForeignText(join(commonDir, 'shallow')).catch(() => '')
  return list.split('\n').filter(Boolean)
}

/** A merge waits for it. */
const MAX_REMOTE_SILENCE_MS = 15_000

/** Where the branches and tags of all remotes stand that answer, each as a commit to leave out. */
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

/** Whether a branch can go without any loss: others have its commits, or a merge has taken over what they change. */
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

/** Forges can make one new commit of a branch, or copies of its commits. */
async function hasTakenOver(folder: string, target: string, branch: string): Promise<boolean> {
  const base = (await runGit(folder, ['merge-base', target, branch])).output.toString().trim()
  if (base === '') return false
  const squash = ['commit-tree', `${branch}^{tree}`, '-p', base, '-m', 'squashed']
  const squashed = (await git(folder, squash, { env: OWN_IDENTITY })).trim()
  // Every branch has a commit without changes, to git. That would stand for work that was reverted within this one.
  const isReverted = await gitSucceeds(folder, ['diff', '--quiet', base, branch])
  for (const commit of isReverted ? [branch] : [squashed, branch]) {
    const missing = await git(folder, ['cherry', target, commit])
    if (missing !== '' && !/^\+/m.test(missing)) return true
  }
  return false
}
