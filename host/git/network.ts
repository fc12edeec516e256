import { setTimeout as pause } from 'node:timers/promises'
import { HostError } from '../http/hostError.ts'
import { commandLine } from '../terminals/commandLine.ts'
import { findProjectRemotes } from '../trust/foreignCommits.ts'
import { checkRef, checkRemote, checkRemoteUrl } from './checkNames.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { git, gitSucceeds, readSafely, runGit } from './git.ts'
import { abortUnfinished } from './abortUnfinished.ts'
import { hookFailure, mergeHookFailure } from './hookFailure.ts'
import { GitFailure, withDetails } from './gitFailure.ts'
import { withOverwrittenKept } from './keepOverwritten.ts'
import { findMergeObstacle } from './mergeObstacle.ts'
import { readTracking, requireCurrentBranch } from './readHead.ts'
import { mainRemote, readRemotes } from './remotes.ts'
import { requireRepository } from './repository.ts'
import { stashChanges, stillInStash } from './stash.ts'
import { describeConflictsOutside, unfinishedCommand } from './unfinished.ts'
import { leftInStashSentence, STASH_CONFLICTS, unstashChanges } from './unstash.ts'

export async function addRemote(folder: string, name: string, url: string): Promise<void> {
  await git(folder, ['remote', 'add', '--', checkRemote(name), checkRemoteUrl(url)])
}

/** The user is waiting for the answer, and can add the remote without one. */
const MAX_ANSWER_MS = 30_000

/** Asks a new remote for its branches. Throws if it doesn't answer, and removes it again. */
export async function requireAnswer(folder: string, remote: string): Promise<void> {
  try {
    await git(folder, ['ls-remote', '--heads', '--', remote], { maxSilenceMs: MAX_ANSWER_MS })
  } catch (error) {
    await inCheckoutQueue(folder, () => git(folder, ['remote', 'remove', remote]))
    if (!(error instanceof GitFailure)) throw error
    const sentence = 'There is no repository at this address. Correct it, or add it anyway.'
    throw new HostError(422, 'no_repository_there', withDetails(sentence, `${error.printed}\n`))
  }
}

export async function fetchRemote(
  folder: string,
  remote: string,
  options: { prune: boolean },
): Promise<void> {
  const from = await chooseRemote(folder, remote)
  if (await isMirrored(folder, from)) {
    const prune = options.prune ? ['--prune'] : []
    await fetch(folder, [...KEEP_BRANCHES, ...prune, '--', from, `+refs/heads/*:refs/remotes/${from}/*`])
  } else if (options.prune) await fetchPruning(folder, from)
  else await fetch(folder, ['--', from])
}

/**
 * Fetches, and removes branches that were deleted on the remote. If the user's settings also fetch tags or
 * notes, these are fetched without pruning, because Git would delete the ones that were never pushed.
 */
async function fetchPruning(folder: string, remote: string): Promise<void> {
  const { output } = await runGit(folder, ['config', '--null', '--get-all', `remote.${remote}.fetch`])
  const refs = output.toString('utf8').split('\0')
  const branches = refs.filter((ref) => /^\^|:refs\/remotes\//.test(ref))
  if (branches.every((ref) => ref.startsWith('^'))) return fetch(folder, ['--no-prune', '--', remote])
  await fetch(folder, ['--prune', '--', remote, ...branches])
  const others = refs.filter((ref) => /:refs\/(?!remotes\/|heads\/)/.test(ref))
  if (others.length > 0) await fetch(folder, ['--no-prune', '--', remote, ...others])
}

/**
 * A fetch is stopped if it prints nothing for this long. Leaves enough time for the user to find and touch a
 * security key.
 */
const MAX_FETCH_SILENCE_MS = 2 * 60_000

async function fetch(folder: string, args: readonly string[]): Promise<void> {
  try {
    const options = { maxSilenceMs: MAX_FETCH_SILENCE_MS }
    // Don't write FETCH_HEAD, because a running pull may be about to read it.
    await git(folder, ['fetch', '--progress', '--no-write-fetch-head', ...args], options)
  } catch (error) {
    // Exit code -1 means that Git was ended because it printed nothing for too long, so it can't explain the
    // error.
    if (!(error instanceof GitFailure) || error.exitCode !== -1) throw error
    const sentence = "The remote isn't responding. Check your connection, then try again."
    throw new HostError(504, 'remote_silent', sentence)
  }
}

/**
 * An option for fetches in a mirror clone. Its settings tell Git to overwrite local branches with those of
 * the remote, and the user's commits would be lost. This option ignores these settings.
 */
const KEEP_BRANCHES = ['--refmap=']

const isMirrored = async (folder: string, remote: string) =>
  (await readRemotes(await requireRepository(folder))).some(
    ({ name, isMirror }) => isMirror && name === remote,
  )

type PullOptions = {
  rebase: boolean | 'merges'
  remote?: string | undefined
  /** Stashes local changes before the pull, and restores them afterwards. */
  preserveLocalChanges?: boolean | undefined
  /** Stashes local changes only if Git would refuse to run otherwise, as a rebase does. */
  preserveForRebase?: boolean
  /** The branch for which `fetchForPull` has just fetched, so that the pull usually needn't fetch again. */
  fetchedFor?: string | undefined
}

export async function pull(folder: string, options: PullOptions): Promise<void> {
  const branch = await requireCurrentBranch(folder)
  if (await isRewritten(folder, branch)) throw rewritten()
  const source = await sourceOfPull(folder, branch, options.remote)
  const fetched = options.fetchedFor === branch ? source.tracked : undefined
  if (fetched?.behind === 0) return
  // If the user's settings enable autostash, stash the changes here instead. Git's own implementation loses
  // changes that no stash can contain (see `stashChanges`).
  const isSetAside =
    options.preserveLocalChanges ||
    (options.preserveForRebase && fetched?.ahead !== 0) ||
    (await isSet(folder, options.rebase ? 'rebase.autoStash' : 'merge.autoStash'))
  // If there is an unfinished merge already, Git refuses the pull. Don't undo that merge then, because this
  // would also discard the conflicts that the user has resolved so far.
  const wasUnfinished = (await unfinishedCommand(folder)) !== undefined
  const stash = isSetAside ? await stashChanges(folder, 'Changes before a pull') : undefined
  try {
    await pullBranch(folder, branch, source, { ...options, fetched })
  } catch (error) {
    // Undo an unfinished rebase. The error then advises the user to pull with a merge instead. Also undo a
    // merge if changes are stashed, because these must not stay hidden until the merge is finished.
    const mustUndo = !wasUnfinished && (options.rebase || stash !== undefined)
    const isUndone = mustUndo && (await undoPull(folder, stash))
    if (stash !== undefined) await requireChangesBack(folder, stash)
    if (error instanceof HostError && error.code === 'git_hook_failed') throw error
    if (isUndone) throw new HostError(409, 'pull_undone', stash === undefined ? UNDONE : CHANGES_UNDONE)
    const hasConflicts = error instanceof GitFailure && /conflict|unmerged/i.test(error.printed)
    const outside = hasConflicts ? await describeConflictsOutside(folder) : undefined
    throw outside === undefined ? error : new HostError(409, 'conflicts_outside', outside)
  }
  if (stash !== undefined) await requireChangesBack(folder, stash)
}

/**
 * Restores the stashed changes. If that fails, throws an error that says where they are, which is more
 * important to the user than any earlier error.
 */
async function requireChangesBack(folder: string, stash: string): Promise<void> {
  const { stashReapplied, reapplyConflicting, leftInStash } = await unstashChanges(folder, stash)
  if (stashReapplied) return
  if (reapplyConflicting) throw await stashConflicts(folder)
  const sentence = leftInStash ? leftInStashSentence(leftInStash) : stillInStash(stash)
  throw new HostError(409, 'stash_preserved', sentence)
}

/**
 * The error after stashed changes were restored with conflicts. The changes are in the folder, so clients
 * hide the error once the conflicts are resolved.
 */
const stashConflicts = async (folder: string) =>
  new HostError(409, 'stash_conflicts', (await describeConflictsOutside(folder)) ?? STASH_CONFLICTS)

const UNDONE = 'The pull ran into conflicts and was undone. Pull with a merge to resolve them.'
const CHANGES_UNDONE =
  'The pull ran into conflicts and was undone. Commit your changes and pull with a merge to resolve them.'

/**
 * Fetches before a pull. This may take minutes, so call it outside the checkout's queue, where other changes
 * to the checkout would have to wait for it. The pull itself then takes only a moment.
 */
export async function fetchForPull(folder: string, remote: string | undefined): Promise<string> {
  const branch = await requireCurrentBranch(folder)
  const { source, isMirror, from, tracked } = await sourceOfPull(folder, branch, remote)
  if (tracked) {
    await fetchPruning(folder, source)
    await requireRemoteBranch(folder, branch)
  } else await fetch(folder, [...(isMirror ? KEEP_BRANCHES : []), '--', ...from])
  return branch
}

/**
 * Throws if the branch was deleted on the remote, usually after a merge. Otherwise, a sync would create it
 * there again.
 */
async function requireRemoteBranch(folder: string, branch: string): Promise<void> {
  const fields = '--format=%(upstream:track)%00%(upstream:remotename)%00%(upstream)'
  const [track, remote = '', ref] = (await git(folder, ['for-each-ref', fields, `refs/heads/${branch}`]))
    .trimEnd()
    .split('\0')
  if (track !== '[gone]' || !ref?.startsWith('refs/remotes/')) return
  // In the clone of an empty repository, the remote branch is missing because nothing was pushed yet, not
  // because it was deleted.
  if (!(await git(folder, ['for-each-ref', '--count=1', `refs/remotes/${remote}/`]))) return
  await refuseFormerMain(folder, branch, remote)
  const sentence = `The branch "${branch}" is not on the remote. Push it if you want it there.`
  throw new HostError(409, 'remote_branch_gone', sentence)
}

/**
 * Throws if the branch is the remote's former main branch. Forges only let users rename the main branch, not
 * delete it, and a push would create the old one again.
 */
async function refuseFormerMain(folder: string, branch: string, remote: string): Promise<void> {
  const place = `refs/remotes/${remote}`
  const { output } = await runGit(folder, ['symbolic-ref', '--quiet', `${place}/HEAD`])
  if (output.toString('utf8').trim() !== `${place}/${branch}`) return
  const isThere = await gitSucceeds(folder, ['show-ref', '--verify', '--quiet', `${place}/${branch}`])
  // An empty repository, to which nothing has been pushed yet, has no former main branch.
  if (isThere || !(await git(folder, ['for-each-ref', '--count=1', `${place}/`]))) return
  // The branch may also be missing because the remote repository was emptied, and then only another branch
  // was pushed. In this case, the main branch wasn't renamed: the remote has none, or it still has this name.
  const head = await git(folder, ['ls-remote', '--symref', '--', remote, 'HEAD'])
  if (head === '' || head.startsWith(`ref: refs/heads/${branch}\t`)) return
  const sentence = `The main branch of ${remote} isn't called "${branch}" any more. Switch to the new one. To push this one as well, run git remote set-head ${remote} --auto in a terminal first.`
  throw new HostError(409, 'main_branch_renamed', sentence)
}

async function sourceOfPull(folder: string, branch: string, remote: string | undefined) {
  const { tracking, ahead, behind } = await readTracking(folder, branch)
  const usesTracked = tracking !== '' && (remote === undefined || tracking.startsWith(`${remote}/`))
  const upstream = '--format=%(upstream:remotename)%00%(upstream:remoteref)%00%(upstream)'
  const [followed = '', followedRef, ref = ''] = (
    await git(folder, ['for-each-ref', upstream, `refs/heads/${branch}`])
  )
    .trimEnd()
    .split('\0')
  const source = usesTracked ? followed : await chooseRemote(folder, remote)
  const isMirror = await isMirrored(folder, source)
  if (usesTracked && !isMirror)
    return { tracking, source, isMirror, from: [], tracked: { ref, ahead, behind } }
  const theirs = (isMirror && source === followed && followedRef) || `refs/heads/${branch}`
  return { tracking, source, isMirror, from: [source, theirs] }
}

type Source = Awaited<ReturnType<typeof sourceOfPull>>

async function pullBranch(
  folder: string,
  branch: string,
  { tracking, source, isMirror, from, tracked }: Source,
  { rebase, fetched }: Pick<PullOptions, 'rebase'> & { fetched: Source['tracked'] },
): Promise<void> {
  const ref = tracked?.ref ?? `refs/remotes/${source}/${branch}`
  const command = ['-c', 'merge.autoStash=false', '-c', 'rebase.autoStash=false']
  try {
    if (rebase) await refuseToDropMergedChanges(folder, ref)
    const obstacle = rebase ? undefined : await findMergeObstacle(folder, ref)
    if (obstacle) throw new GitFailure(['pull'], obstacle)
    // The commits were fetched before, so merge them without another request to the remote: some users have
    // to confirm each use of their key. `git pull` is only needed to update submodules, and to merge diverged
    // branches, because Git then needs to know the source.
    if (fetched?.ahead === 0 && !(await isSet(folder, 'submodule.recurse'))) {
      // Merge the commits that were fetched before. `git pull .` would do the same, but fails if the folder
      // belongs to another user, even if the user has told Git to trust the folder.
      command.push('merge', '--progress', '--ff-only', fetched.ref)
    } else {
      const how = ['--progress', '--no-edit', HOW[`${rebase}`]]
      command.push('pull', ...how, ...(isMirror ? KEEP_BRANCHES : []), '--', ...from)
    }
    await withOverwrittenKept(folder, ref, () => git(folder, command))
  } catch (error) {
    if (!(error instanceof GitFailure)) throw error
    throw (await mergeHookFailure(folder, error)) ?? explainPull(error, tracking || branch)
  }
}

/**
 * Throws if one of the commits to rebase is a merge with changes of its own, such as an amended one. A rebase
 * leaves merges out or makes them again, and these changes would be lost without a conflict.
 */
async function refuseToDropMergedChanges(folder: string, ref: string): Promise<void> {
  const listMerges = async (...how: string[]) =>
    (await runGit(folder, ['log', '--merges', ...how, `${ref}..HEAD`, '--'])).output.toString().trim()
  // Git prints only lines that none of the merged branches has, because of `--cc`.
  const hasChanges =
    (await listMerges('--cc', '--unified=0', '--format=')) !== '' ||
    (await hasOtherResult(folder, await listMerges('--format=%T %P')))
  if (!hasChanges) return
  const sentence =
    'A merge on this branch contains extra changes, which a rebase would drop. Pull with a merge instead.'
  throw new HostError(409, 'merge_has_changes', sentence)
}

/**
 * Whether Git would make one of these merges differently, for example because the user has kept one branch's
 * version of a file. `merges` has a line for each of them, with its tree and its parents.
 */
async function hasOtherResult(folder: string, merges: string): Promise<boolean> {
  for (const merge of merges.split('\n').filter(Boolean)) {
    const [tree = '', ...parents] = merge.split(' ')
    const again = await runGit(folder, ['merge-tree', '--write-tree', '--no-messages', ...parents])
    // Exit codes above 1 are errors: Git can't do this before version 2.38, or with more than two branches.
    if (again.exitCode <= 1 && !again.output.toString().startsWith(tree)) return true
  }
  return false
}

const HOW = { true: '--rebase', merges: '--rebase=merges', false: '--no-rebase' } as const

const isSet = async (folder: string, setting: string) =>
  (await runGit(folder, ['config', '--type=bool', '--get', setting])).output.toString('utf8').trim() ===
  'true'

/** Aborts the unfinished pull. Returns whether there was one. */
async function undoPull(folder: string, stash: string | undefined): Promise<boolean> {
  const command = await unfinishedCommand(folder)
  if (!command) return false
  try {
    await abortUnfinished(folder, command)
    return true
  } catch (error) {
    // Git can't restore stashed changes before the rebase or merge has ended. So say how to get them back.
    const abort = `git ${command} --abort`
    const sentence =
      stash === undefined
        ? `The pull ran into conflicts and could not be undone. Run ${abort} in a terminal.`
        : `The pull ran into conflicts and could not be undone, and your local changes are in the stash. Run ${abort} in a terminal, then git stash apply ${stash}.`
    const reason = error instanceof Error ? error.message : String(error)
    throw new HostError(409, 'pull_unfinished', withDetails(sentence, reason))
  }
}

/**
 * Explains why a pull was refused. Clients offer to stash the changes if the message says that these would be
 * overwritten.
 */
function explainPull(failure: GitFailure, source: string): Error {
  const { printed, status, code } = failure
  if (!/would be overwritten|unstaged changes|uncommitted changes/.test(printed)) return failure
  const sentence = `git pull ${source} was refused: local changes would be overwritten. Commit or stash them first.`
  return new HostError(status, code, withDetails(sentence, printed))
}

type PushOptions = {
  remote?: string | undefined
  branch?: string | undefined
  setUpstream?: boolean | undefined
}

export async function push(folder: string, options: PushOptions): Promise<void> {
  const branch = options.branch ? checkRef(options.branch) : await requireCurrentBranch(folder)
  const { tracking, commit } = await readTracking(folder, branch)
  if (commit === undefined) {
    const sentence = `The branch "${branch}" has no commit yet, so there is nothing to push. Commit something first.`
    throw new HostError(409, 'no_commit', sentence)
  }
  const followed = await readFollowed(folder, branch)
  const remote = await choosePushRemote(folder, branch, options.remote, tracking, followed)
  await refuseContribution(folder, branch, remote, followed)
  const isUrl = !(await isRemote(folder, remote))
  if (tracking === '' && !isUrl) await refuseFormerMain(folder, branch, remote)
  // If a branch tracks another local branch, make it track the pushed remote branch instead. Otherwise, the
  // pushed commits would still count as ahead. After a push to a URL, there is no remote branch to track.
  const setUpstream = !isUrl && ((options.setUpstream ?? tracking === '') || followed?.remote === '.')
  // A branch may track a remote branch with another name, such as main. The user's settings then
  // decide where it is pushed.
  const leaveToGit = tracking !== '' && !setUpstream && !options.branch
  const theirs = isUrl && remote === followed?.remote ? followed.branch : branch
  const target = leaveToGit ? [] : [`refs/heads/${branch}:refs/heads/${theirs}`]
  try {
    const upstream = setUpstream ? ['--set-upstream'] : []
    // If the remote is configured as a mirror, Git refuses to push a single branch. It would only push all
    // branches at once, and delete those that others have pushed.
    const single = isUrl ? [] : ['-c', `remote.${remote}.mirror=false`]
    await git(folder, [...single, 'push', '--progress', ...upstream, '--', remote, ...target])
  } catch (error) {
    if (!(error instanceof GitFailure)) throw error
    // Git refuses to push if the branch tracks a remote branch with another name, and no setting says where
    // to push it. This happens if the branch was created from that remote branch, so push it under its own
    // name.
    if (leaveToGit && /does not match\s+the name of your current branch/.test(error.printed))
      return push(folder, { remote: 'origin', branch, setUpstream: true })
    if (isBehind(error) && (await isRewritten(folder, branch))) throw rewritten(error.printed)
    // Git and the remote start the lines of their errors like this. If there are no such lines, a hook has
    // refused the push.
    const isUnexplained = !/^(fatal:| !|remote:)/m.test(error.printed)
    throw (
      (isUnexplained && (await hookFailure(folder, error, ['pre-push']))) ||
      (tracking === '' ? await explainFirstPush(folder, error, remote, theirs) : error)
    )
  }
}

/** The branch that another one follows. */
type Followed = {
  /** The remote's name or URL. A dot if the branch is a local one. */
  remote: string
  /** The branch's name there. For a pull request that `gh` has checked out, this is `refs/pull/12/head`. */
  branch: string
}

/** Reads the settings, because Git itself only names a followed branch if it can fetch it from a named remote. */
async function readFollowed(folder: string, branch: string): Promise<Followed | undefined> {
  const read = async (name: string) =>
    (await runGit(folder, ['config', '--null', '--get', `branch.${branch}.${name}`])).output
      .toString('utf8')
      .replace('\0', '')
  const [remote, ref] = await Promise.all([read('remote'), read('merge')])
  return remote && ref ? { remote, branch: ref.replace(/^refs\/heads\//, '') } : undefined
}

/**
 * Throws if the push would publish a contributor's branch in the project's repository, where CI could run it with the
 * project's secrets. A branch is a contributor's if it follows one in another repository. The user can publish it in a
 * terminal, and it then follows the published branch.
 *
 * The commits aren't pushed to the followed branch instead, because the user may have begun a branch of their own there.
 */
async function refuseContribution(
  folder: string,
  branch: string,
  remote: string,
  followed: Followed | undefined,
): Promise<void> {
  if (!followed || followed.remote === '.') return
  // Only its author can push to a pull request. Git would create a new branch, and the pull request wouldn't get the
  // commits.
  const isPullRequest = followed.branch.startsWith('refs/')
  const projects = await findProjectRemotes(readSafely, folder)
  if (!isPullRequest && (!projects.includes(remote) || projects.includes(followed.remote))) return
  // A contributor may have chosen a name that contains a command.
  const publish = commandLine(['git', 'push', '-u', remote, branch])
  const sentence = `This branch comes from another repository. Run ${publish} in a terminal to publish it on ${remote}.`
  throw new HostError(409, 'contributors_branch', sentence)
}

const isRemote = async (folder: string, name: string) =>
  (await readRemotes(await requireRepository(folder))).some((remote) => remote.name === name)

/**
 * Returns the name of the remote to push to. After `gh pr checkout`, that can be the URL of a contributor's fork. Clients
 * pass "origin" for the default remote, whatever its name is, but the user's settings for pushes come first.
 */
async function choosePushRemote(
  folder: string,
  branch: string,
  wanted: string | undefined,
  tracking: string,
  followed: Followed | undefined,
): Promise<string> {
  // If there are no such settings, Git returns the remote that the branch follows.
  const set = (
    await git(folder, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`])
  ).trim()
  const isMeant = wanted === undefined || (wanted === 'origin' && set !== followed?.remote)
  return isMeant && (/[:/]/.test(set) || (await isRemote(folder, set)))
    ? set
    : chooseRemote(folder, wanted, tracking)
}

const isBehind = ({ printed }: GitFailure) => /\[rejected\].*\((fetch first|non-fast-forward)\)/.test(printed)

/**
 * Whether the branch was rewritten by a rebase or an amended commit after it was pushed. A pull would bring
 * the old commits back, mostly with conflicts.
 */
async function isRewritten(folder: string, branch: string): Promise<boolean> {
  const { ahead, behind } = await readTracking(folder, branch)
  if (ahead === 0 || behind === 0) return false
  const moves = (format: string, ref: string) =>
    git(folder, ['log', '--walk-reflogs', `--format=${format}`, ref, '--'])
  // If the remote branch's newest commit arrived by a fetch, it may be the work of others. So don't advise
  // the user to replace it.
  const [lastMove = ''] = (await moves('%H%x00%gs', `${branch}@{upstream}`)).split('\n', 1)
  const [tip = '', how] = lastMove.split('\0')
  if (how !== 'update by push') return false
  // The branch was only rewritten if it once contained the pushed commit. If it never did, another local
  // branch may have been pushed to the same remote branch.
  return (await moves('%H', `refs/heads/${branch}`)).split('\n').includes(tip)
}

const rewritten = (printed = '') =>
  new HostError(
    409,
    'branch_rewritten',
    withDetails(
      'This branch was rewritten after it was pushed, and the remote still has the old commits. Run git push --force-with-lease --force-if-includes in a terminal to replace them.',
      printed,
    ),
  )

/**
 * Explains why the first push of a branch was rejected. This happens if the forge has created the repository
 * with an initial file. Clients can't offer to sync, because the branch doesn't track a remote one yet.
 */
async function explainFirstPush(
  folder: string,
  failure: GitFailure,
  remote: string,
  branch: string,
): Promise<Error> {
  const { printed, status, code } = failure
  if (!isBehind(failure)) return failure
  // If nothing was ever fetched from this remote, the histories are unrelated, and Git needs an option to
  // merge them.
  const isRelated = await git(folder, ['for-each-ref', '--count=1', `refs/remotes/${remote}/`])
  const options = [
    ...((await isMirrored(folder, remote)) ? KEEP_BRANCHES : []),
    ...(isRelated ? [] : ['--allow-unrelated-histories']),
  ]
  const command = ['git pull --no-rebase', ...options, remote, branch].join(' ')
  const sentence = `The push was rejected: ${branch} on ${remote} has commits that you don't have. Run ${command} in a terminal to get them, then push again.`
  return new HostError(status, code, withDetails(sentence, printed))
}

export async function fetchForSync(folder: string, remote: string | undefined): Promise<string | undefined> {
  const branch = await requireCurrentBranch(folder)
  const { tracking } = await readTracking(folder, branch)
  if (tracking !== '') return fetchForPull(folder, remote)
  // If the branch was deleted on the remote, refuse each sync: the user may have retried without seeing the
  // first error.
  await requireRemoteBranch(folder, branch)
  return undefined
}

/**
 * How long a push occupies the checkout. After this time, Git has determined which branch to push, and
 * another one may be checked out.
 */
const PUSH_START_MS = 3000

/**
 * Pulls and pushes. Resolves as soon as the push no longer needs the checkout, because a hook may run tests
 * for minutes before anything is pushed.
 */
export async function sync(
  folder: string,
  options: Pick<PullOptions, 'rebase' | 'remote' | 'fetchedFor'>,
): Promise<{ pushed: Promise<void> }> {
  const branch = await requireCurrentBranch(folder)
  const { tracking } = await readTracking(folder, branch)
  if (tracking !== '') {
    const rebase = !options.rebase && (await isRebasedByPulls(folder, branch))
    await pull(folder, rebase ? { ...options, rebase, preserveForRebase: true } : options)
    if (!(await hasSomethingToPush(folder, branch))) return { pushed: Promise.resolve() }
  }
  const pushed = push(folder, { remote: options.remote })
  await Promise.race([pushed, pause(PUSH_START_MS)])
  return { pushed }
}

/**
 * Whether the branch has commits that its upstream lacks, or its copy on the remote to which it is pushed. Many people
 * pull `main` from the original repository, and push it to their fork.
 */
async function hasSomethingToPush(folder: string, branch: string): Promise<boolean> {
  if ((await readTracking(folder, branch)).ahead > 0) return true
  const ref = `refs/heads/${branch}`
  const to = (await git(folder, ['for-each-ref', '--format=%(push:remotename)', ref])).trim()
  // Git fails if there is no copy. Then don't publish the branch.
  const missing = ['rev-list', '--max-count=1', ref, '--not', `refs/remotes/${to}/${branch}`, '--']
  const { exitCode, output } = await runGit(folder, missing)
  return exitCode === 0 && output.length > 0
}

/**
 * Whether the user has configured `git pull` to rebase. Only syncs follow this setting. A plain pull doesn't,
 * so that users can still merge if a rebase runs into conflicts.
 */
async function isRebasedByPulls(folder: string, branch: string): Promise<boolean | 'merges'> {
  for (const setting of [`branch.${branch}.rebase`, 'pull.rebase']) {
    const value = (await runGit(folder, ['config', '--null', '--get', setting])).output.toString('utf8')
    if (value) return /^(merges|m)\0/.test(value) ? 'merges' : !/^(false|no|off|0)?\0/i.test(value)
  }
  return false
}

async function chooseRemote(folder: string, wanted: string | undefined, tracking = ''): Promise<string> {
  if (wanted !== undefined) checkRemote(wanted)
  if (wanted !== undefined && wanted !== 'origin') return wanted
  const remotes = await readRemotes(await requireRepository(folder))
  // Clients use "origin" for the default remote, which may have another name here.
  if (wanted && (remotes.length === 0 || remotes.some(({ name }) => name === wanted))) return wanted
  const remote = mainRemote(remotes, tracking)
  if (remote) return checkRemote(remote.name)
  throw new HostError(409, 'no_remote', 'This repository has no remote yet. Add one first.')
}
