import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { BranchList } from '../../renderer/contracts/records/git/gitStatus.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { checkRef, checkRemote } from './checkNames.ts'
import { git, gitSucceeds } from './git.ts'
import { GitFailure, listSome } from './gitFailure.ts'
import { isKeptElsewhere, isOnAnyRef, PLACES } from './keptElsewhere.ts'
import { withOverwrittenKept } from './keepOverwritten.ts'
import { currentBranch, readTracking } from './readHead.ts'
import { describeRemote, mainRemote, readRemotes } from './remotes.ts'
import { requireRepository } from './repository.ts'
import { withCommitsKept } from './safetyCopies.ts'
import { runWithFreeBranch } from './runWithFreeBranch.ts'
import { describeConflictsOutside, unfinishedCommand } from './unfinished.ts'
import { requireOwner } from './worktreeOwner.ts'

/** Lists local branches, then remote ones, each starting with the most recent commits. */
export async function listBranches(folder: string, options: { includeRemote: boolean }): Promise<BranchList> {
  const repository = await requireRepository(folder)
  const format = ['refname', 'objectname', 'HEAD', 'symref'].map((field) => `%(${field})`).join('%00')
  const kinds = options.includeRemote ? ['refs/heads', 'refs/remotes'] : ['refs/heads']
  const [remotes, current, list] = await Promise.all([
    readRemotes(repository),
    currentBranch(folder),
    git(folder, ['for-each-ref', '--sort=-committerdate', `--format=${format}`, ...kinds]),
  ])
  let defaultBranch = ''
  const branches = list
    .split('\n')
    .flatMap((line): BranchList['branches'] => {
      const [ref = '', commit = '', head, target = ''] = line.split('\0')
      const local = withoutStart(ref, 'refs/heads/')
      if (local !== undefined) return [{ name: local, current: head === '*', commit, isRemote: false }]
      const path = withoutStart(ref, 'refs/remotes/')
      const remote = remotes.find(({ name }) => path?.startsWith(`${name}/`))?.name
      if (path === undefined || remote === undefined) return []
      // `origin/HEAD` isn't a branch, but names the remote's default branch.
      if (target !== '') {
        const shown = withoutStart(target, `refs/remotes/${remote}/`) ?? ''
        if (remote === 'origin' || defaultBranch === '') defaultBranch = shown
        return []
      }
      return [{ name: path.slice(remote.length + 1), current: false, commit, isRemote: true, remote }]
    })
    .sort((a, b) => Number(a.isRemote) - Number(b.isRemote))
  const has = (name: string) => branches.some((branch) => branch.name === name)
  return { current, defaultBranch: defaultBranch || (['main', 'master'].find(has) ?? current), branches }
}

export const hasBranch = (folder: string, branch: string) =>
  gitSucceeds(folder, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`])

/**
 * Returns the remote branch to use if there is no local one, such as `origin/main`. If `origin` is the user's
 * fork, its branch may be outdated. In that case, returns the branch in `upstream`, the original repository.
 */
export async function findRemoteBranch(folder: string, branch: string): Promise<string | undefined> {
  const places = ['refs/remotes/origin/', 'refs/remotes/*/'].map((place) => `${place}${branch}`)
  const found = (await git(folder, ['for-each-ref', '--format=%(objectname) %(refname)', ...places]))
    .split('\n')
    .filter((line) => line.endsWith(`/${branch}`))
    .map((line) => line.split(' ') as [commit: string, ref: string])
  const usual = found.find(([, ref]) => ref === `refs/remotes/origin/${branch}`) ?? found[0]
  if (!usual) return undefined
  // `upstream` is the only other remote that may be used instead, if it has newer commits. The rest may be
  // anyone's forks, whose commits nobody has reviewed.
  const original = found.find(([, ref]) => ref === `refs/remotes/upstream/${branch}`)
  const hasMore =
    original !== undefined &&
    original[0] !== usual[0] &&
    (await gitSucceeds(folder, ['merge-base', '--is-ancestor', usual[0], original[0]]))
  const [, ref] = hasMore ? original : usual
  return ref.slice('refs/remotes/'.length)
}

/**
 * Runs a Git command on a branch. If only remotes have the branch, Git creates a local one first. If that
 * comes from `upstream`, it still tracks the branch in the user's fork: a push to the original would be
 * refused, or mix with the work of others.
 */
export async function runWithLocalOrRemoteBranch(
  folder: string,
  branch: string,
  args: readonly string[],
): Promise<void> {
  const found = (await hasBranch(folder, branch)) ? undefined : await findRemoteBranch(folder, branch)
  if (found === undefined) return runWithFreeBranch(folder, args)
  const remote = found.slice(0, -`/${branch}`.length)
  await runWithFreeBranch(folder, ['-c', `checkout.defaultRemote=${remote}`, ...args])
  const copy = `refs/remotes/origin/${branch}`
  if (remote !== 'origin' && (await gitSucceeds(folder, ['show-ref', '--verify', '--quiet', copy])))
    await git(folder, ['branch', '--quiet', `--set-upstream-to=${copy}`, '--', branch])
}

/**
 * Returns the remote branches that may be the target of a pull request: the branch with this name on each
 * remote of the same forge. Other remotes, such as a deployment server, may use any branch as their main one.
 *
 * Branches that already contain the pull request's commits are left out, since they don't show where its
 * branch started.
 */
export async function findPullRequestBases(
  folder: string,
  target: string,
  branch: string,
): Promise<string[]> {
  const remotes = await readRemotes(await requireRepository(folder))
  const forgeOf = (remote = mainRemote(remotes)) => {
    const repository = remote && describeRemote(remote)
    return repository && new URL(repository.url).host
  }
  const places = remotes
    .filter((remote) => forgeOf(remote) === forgeOf())
    .map(({ name }) => `refs/remotes/${name}/${target}`)
  if (places.length === 0) return []
  const found = await git(folder, [
    'for-each-ref',
    '--format=%(refname)',
    `--no-contains=${branch}`,
    ...places,
  ])
  return found.split('\n').filter((ref) => places.includes(ref))
}

export async function switchBranch(
  folder: string,
  { branch, createNew, remote, mayLose }: Omit<ProcedurePayload<'gitSwitchBranch'>, 'projectLocation'>,
): Promise<ProcedureResult<'gitSwitchBranch'>> {
  const name = checkRef(branch)
  if (!createNew) await refuseToLeaveCommits(folder)
  const command = ['switch', '--quiet', ...(createNew ? ['--create'] : []), name]
  const named = remote === undefined ? [] : ['-c', `checkout.defaultRemote=${checkRemote(remote)}`]
  const take = () =>
    runWithFreeBranch(folder, [...named, ...command]).catch((error: unknown) => {
      if (!(error instanceof GitFailure) || !/matched multiple/.test(error.printed)) throw error
      // If several remotes have the branch, as in the clone of a fork, Git refuses to choose one, so choose
      // it here.
      return runWithLocalOrRemoteBranch(folder, name, command)
    })
  const to = (await hasBranch(folder, name))
    ? `refs/heads/${name}`
    : `refs/remotes/${remote === undefined ? await findRemoteBranch(folder, name) : `${remote}/${name}`}`
  await (createNew ? take() : withOverwrittenKept(folder, to, take, mayLose)).catch(
    async (error: unknown) => {
      throw (await describeChangesOutside(folder, error)) ?? error
    },
  )
  const { tracking, ahead, behind } = await readTracking(folder, name)
  return { branch, tracking, ahead, behind }
}

/**
 * Explains which changes outside the project prevent switching to another branch. In a project that is a part
 * of its repository, users don't see these changes.
 */
async function describeChangesOutside(folder: string, error: unknown): Promise<Error | undefined> {
  if (!(error instanceof GitFailure)) return undefined
  const conflicts = / needs merge$/m.test(error.printed) && (await describeConflictsOutside(folder))
  if (conflicts) return new HostError(409, 'conflicts_outside', conflicts)
  if (!error.printed.includes('would be overwritten')) return undefined
  const { prefix } = await requireRepository(folder)
  const named = Array.from(error.printed.matchAll(/^\t(.+)$/gm), ([, path = '']) => path)
  const outside = named.filter((path) => !path.startsWith(prefix))
  if (outside.length === 0) return undefined
  const sentence = `Changes outside this project are in the way: ${listSome(outside)}. Commit or discard them there, then switch again.`
  return new HostError(409, 'changes_outside', sentence)
}

/**
 * Throws if the current commits are on no branch. After a switch, only Git's reflog would lead back to them.
 */
async function refuseToLeaveCommits(folder: string): Promise<void> {
  if ((await currentBranch(folder)) !== '' || (await unfinishedCommand(folder))) return
  if (await isOnAnyRef(folder, 'HEAD')) return
  throw new HostError(
    409,
    'commits_without_branch',
    'The last commits here are on no branch and would be lost. Create a branch for them first.',
  )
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
  if (remote !== undefined) return deleteRemoteBranch(folder, checkRemote(remote), branch)
  if (!(await hasBranch(folder, branch))) throw notFound(`Branch not found: ${branch}`)
  if (expectedOwnerToken !== undefined) await requireOwner(folder, branch, expectedOwnerToken)
  // Check whether another branch has these commits. Git itself would only look at the branch that this one
  // tracks, or at the one that is checked out.
  const isOnlyHere = !(await isKeptElsewhere(folder, branch))
  if (isOnlyHere && !force) {
    const sentence = `The branch "${branch}" is not fully merged: it has commits that exist nowhere else.`
    const commits = await listOwnCommits(folder, branch)
    throw new HostError(409, 'branch_not_merged', [sentence, ...commits].join('\n'))
  }
  const remove = () => runWithFreeBranch(folder, ['branch', '-D', '--', branch])
  if (isOnlyHere) await withCommitsKept(folder, branch, `refs/heads/${branch}`, remove)
  else await remove()
}

const MAX_NAMED_COMMITS = 20

/** Lists the newest commits that are on no other branch or tag, with their subjects. */
async function listOwnCommits(folder: string, branch: string): Promise<string[]> {
  const others = [`--exclude=${branch}`, '--branches', '--remotes', '--tags']
  const args = ['log', '--format=%h %s', `--max-count=${MAX_NAMED_COMMITS + 1}`, `refs/heads/${branch}`]
  const commits = (await git(folder, [...args, '--not', ...others])).split('\n').filter(Boolean)
  return commits.length > MAX_NAMED_COMMITS ? [...commits.slice(0, MAX_NAMED_COMMITS), '…'] : commits
}

/** Deletes a remote branch, unless others have pushed to it since the last fetch. */
async function deleteRemoteBranch(folder: string, remote: string, branch: string): Promise<void> {
  const known = `refs/remotes/${remote}/${branch}`
  const isKnown = await gitSucceeds(folder, ['show-ref', '--verify', '--quiet', known])
  if (!isKnown) {
    await git(folder, ['push', '--delete', '--', remote, `refs/heads/${branch}`])
    return
  }
  const commit = (await git(folder, ['rev-parse', known])).trim()
  const lease = `--force-with-lease=refs/heads/${branch}:${commit}`
  const remove = () =>
    git(folder, ['push', lease, '--', remote, `:refs/heads/${branch}`]).catch((error: unknown) => {
      if (!(error instanceof GitFailure) || !error.printed.includes('stale info')) throw error
      const sentence = `Others have pushed to "${branch}" since it was last fetched, so it was not deleted. Fetch it and review their commits first.`
      throw new HostError(409, 'branch_moved', sentence)
    })
  const others = await git(folder, ['for-each-ref', '--format=%(refname)', `--contains=${commit}`, ...PLACES])
  if (others.split('\n').some((ref) => ref !== '' && ref !== known)) await remove()
  else await withCommitsKept(folder, branch, commit, remove)
}

function withoutStart(text: string, start: string): string | undefined {
  return text.startsWith(start) ? text.slice(start.length) : undefined
}
