import { setTimeout as pause } from 'node:timers/promises'
import { HostError } from '../http/hostError.ts'
import { checkRef, checkRemote, checkRemoteUrl } from './checkNames.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { giveUp } from './giveUp.ts'
import { hookFailure, mergeHookFailure } from './hookFailure.ts'
import { GitFailure, withDetails } from './gitFailure.ts'
import { withOverwrittenKept } from './keepOverwritten.ts'
import { findMergeObstacle } from './mergeObstacle.ts'
import { readTracking, requireCurrentBranch } from './readHead.ts'
import { mainRemote, readRemotes } from './remotes.ts'
import { requireRepository } from './repository.ts'
import {
  leftInStashSentence,
  putChangesBack,
  setChangesAside,
  STASH_CONFLICTS,
  stillInStash,
} from './stash.ts'
import { describeConflictsOutside, unfinishedCommand } from './unfinished.ts'

export async function addRemote(folder: string, name: string, url: string): Promise<void> {
  await git(folder, ['remote', 'add', '--', checkRemote(name), checkRemoteUrl(url)])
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
 * Forgets branches that the remote has no more. The user's settings may fetch tags and notes, too, and git would delete those
 * that were never pushed.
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

/** Whoever signs in with a key that wants to be touched has to find it first. */
const MAX_FETCH_SILENCE_MS = 2 * 60_000

async function fetch(folder: string, args: readonly string[]): Promise<void> {
  try {
    const options = { maxSilenceMs: MAX_FETCH_SILENCE_MS }
    // A pull that runs meanwhile reads in that file what it has fetched itself.
    await git(folder, ['fetch', '--progress', '--no-write-fetch-head', ...args], options)
  } catch (error) {
    // Git has nothing to say about its own end.
    if (!(error instanceof GitFailure) || error.exitCode !== -1) throw error
    const sentence = "The remote doesn't answer. Check your connection, then try again."
    throw new HostError(504, 'remote_silent', sentence)
  }
}

/** For mirrors: whatever is fetched would also go where their settings say, over branches with commits of the user. */
const KEEP_BRANCHES = ['--refmap=']

const isMirrored = async (folder: string, remote: string) =>
  (await readRemotes(await requireRepository(folder))).some(
    ({ name, isMirror }) => isMirror && name === remote,
  )

type PullOptions = {
  rebase: boolean | 'merges'
  remote?: string | undefined
  /** Sets local changes aside first and puts them back afterwards. */
  preserveLocalChanges?: boolean | undefined
  /** Does so only where git would refuse: it rebases beside no local change at all. */
  preserveForRebase?: boolean
  /** The branch for which `fetchForPull` has just fetched. */
  fetchedFor?: string | undefined
}

export async function pull(folder: string, options: PullOptions): Promise<void> {
  const branch = await requireCurrentBranch(folder)
  if (await isRewritten(folder, branch)) throw rewritten()
  const source = await sourceOfPull(folder, branch, options.remote)
  const fetched = options.fetchedFor === branch ? source.tracked : undefined
  if (fetched?.behind === 0) return
  // The user's settings may have git do so. Its own way loses what no stash has (see setChangesAside).
  const isSetAside =
    options.preserveLocalChanges ||
    (options.preserveForRebase && fetched?.ahead !== 0) ||
    (await isSet(folder, options.rebase ? 'rebase.autoStash' : 'merge.autoStash'))
  // Git refuses then, and what the user has resolved there so far must not go with the pull.
  const wasUnfinished = (await unfinishedCommand(folder)) !== undefined
  const stash = isSetAside ? await setChangesAside(folder, 'Changes before a pull') : undefined
  try {
    await pullBranch(folder, branch, source, { ...options, fetched })
  } catch (error) {
    // Clients can't go on with a rebase, and local changes must not wait unseen for the end of a merge.
    const mustUndo = !wasUnfinished && (options.rebase || stash !== undefined)
    const isUndone = mustUndo && (await undoPull(folder))
    if (stash !== undefined) await requireChangesBack(folder, stash)
    if (error instanceof HostError && error.code === 'git_hook_failed') throw error
    if (isUndone) throw new HostError(409, 'pull_undone', stash === undefined ? UNDONE : CHANGES_UNDONE)
    const hasConflicts = error instanceof GitFailure && /conflict|unmerged/i.test(error.printed)
    const outside = hasConflicts ? await describeConflictsOutside(folder) : undefined
    throw outside === undefined ? error : new HostError(409, 'conflicts_outside', outside)
  }
  if (stash !== undefined) await requireChangesBack(folder, stash)
}

/** Where the user's changes are matters more than what else went wrong. */
async function requireChangesBack(folder: string, stash: string): Promise<void> {
  const { stashReapplied, reapplyConflicting, leftInStash } = await putChangesBack(folder, stash)
  if (stashReapplied) return
  if (reapplyConflicting) throw await stashConflicts(folder)
  const sentence = leftInStash ? leftInStashSentence(leftInStash) : stillInStash(stash)
  throw new HostError(409, 'stash_preserved', sentence)
}

/** The changes are in sight, so clients take this back once the conflicts are settled. */
const stashConflicts = async (folder: string) =>
  new HostError(409, 'stash_conflicts', (await describeConflictsOutside(folder)) ?? STASH_CONFLICTS)

const UNDONE = 'The pull ran into conflicts and was undone. Pull with a merge to resolve them.'
const CHANGES_UNDONE =
  'The pull ran into conflicts and was undone. Commit your changes and pull with a merge to resolve them.'

/** Before a pull, which then holds up its checkout only for a moment: this may take minutes, or get no answer at all. */
export async function fetchForPull(folder: string, remote: string | undefined): Promise<string> {
  const branch = await requireCurrentBranch(folder)
  const { source, isMirror, from, tracked } = await sourceOfPull(folder, branch, remote)
  if (tracked) {
    await fetchPruning(folder, source)
    await requireRemoteBranch(folder, branch)
  } else await fetch(folder, [...(isMirror ? KEEP_BRANCHES : []), '--', ...from])
  return branch
}

/** A sync would push it anew, mostly after a merge that has deleted it. */
async function requireRemoteBranch(folder: string, branch: string): Promise<void> {
  const fields = '--format=%(upstream:track)%00%(upstream:remotename)%00%(upstream)'
  const [track, remote = '', ref] = (await git(folder, ['for-each-ref', fields, `refs/heads/${branch}`]))
    .trimEnd()
    .split('\0')
  if (track !== '[gone]' || !ref?.startsWith('refs/remotes/')) return
  // The clone of an empty repository follows what is yet to be pushed.
  if (!(await git(folder, ['for-each-ref', '--count=1', `refs/remotes/${remote}/`]))) return
  await refuseFormerMain(folder, branch, remote)
  const sentence = `The branch "${branch}" is not on the remote. Push it if you want it there.`
  throw new HostError(409, 'remote_branch_gone', sentence)
}

/** A forge lets nobody delete its main branch, only rename it. A push would bring the old one back beside the new. */
async function refuseFormerMain(folder: string, branch: string, remote: string): Promise<void> {
  const place = `refs/remotes/${remote}`
  const { output } = await runGit(folder, ['symbolic-ref', '--quiet', `${place}/HEAD`])
  if (output.toString('utf8').trim() !== `${place}/${branch}`) return
  const isThere = await gitSucceeds(folder, ['show-ref', '--verify', '--quiet', `${place}/${branch}`])
  // Nothing was pushed to an empty repository yet.
  if (isThere || !(await git(folder, ['for-each-ref', '--count=1', `${place}/`]))) return
  // Or only another branch, since it was emptied: then it has no main branch, or still calls this one so.
  const head = await git(folder, ['ls-remote', '--symref', '--', remote, 'HEAD'])
  if (head === '' || head.startsWith(`ref: refs/heads/${branch}\t`)) return
  const sentence = `The main branch of ${remote} isn't called "${branch}" any more. Switch to the new one. To push this one beside it, run git remote set-head ${remote} --auto in a terminal first.`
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
    const obstacle = rebase ? undefined : await findMergeObstacle(folder, ref)
    if (obstacle) throw new GitFailure(['pull'], obstacle)
    // Git would ask the remote a second time, and some users confirm each use of their key. Only to join commits of both sides,
    // it has to know where theirs come from; and only a pull takes submodules along.
    if (fetched?.ahead === 0 && !(await isSet(folder, 'submodule.recurse'))) {
      // A pull from the folder itself would be refused where it belongs to another user, whatever the user allows there.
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

const HOW = { true: '--rebase', merges: '--rebase=merges', false: '--no-rebase' } as const

const isSet = async (folder: string, setting: string) =>
  (await runGit(folder, ['config', '--type=bool', '--get', setting])).output.toString('utf8').trim() ===
  'true'

/** Says whether there was something to undo. */
async function undoPull(folder: string): Promise<boolean> {
  const command = await unfinishedCommand(folder)
  if (command) await giveUp(folder, command, undefined)
  return command !== undefined
}

/** Clients offer to stash the changes when they read that these are in the way. */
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
  const set = await readPushSettings(folder, branch, tracking)
  const remote = await choosePushRemote(folder, options.remote, tracking, set)
  if (tracking === '' && !set.isAddress) await refuseFormerMain(folder, branch, remote)
  // One that follows a local branch would stay ahead of that by what was pushed. An address can't be followed.
  const setUpstream =
    !set.isAddress && ((options.setUpstream ?? tracking === '') || (await followsLocalBranch(folder, branch)))
  // A branch may track one of another name, such as main: then the user's settings decide where it goes.
  const leaveToGit = tracking !== '' && !setUpstream && !options.branch
  const theirs = set.isAddress ? set.theirs : branch
  const target = leaveToGit ? [] : [`refs/heads/${branch}:refs/heads/${theirs}`]
  try {
    const upstream = setUpstream ? ['--set-upstream'] : []
    // A mirror would push all branches, and delete those of others. With one that is named, git refuses it.
    const single = set.isAddress ? [] : ['-c', `remote.${remote}.mirror=false`]
    await git(folder, [...single, 'push', '--progress', ...upstream, '--', remote, ...target])
  } catch (error) {
    if (!(error instanceof GitFailure)) throw error
    // Without such settings it goes nowhere: it was begun at another branch, and is to have its own.
    if (leaveToGit && /does not match\s+the name of your current branch/.test(error.printed))
      return push(folder, { remote: 'origin', branch, setUpstream: true })
    if (isBehind(error) && (await isRewritten(folder, branch))) throw rewritten(error.printed)
    // What a remote or git itself refuses has a line of its own.
    const isUnexplained = !/^(fatal:| !|remote:)/m.test(error.printed)
    throw (
      (isUnexplained && (await hookFailure(folder, error, ['pre-push']))) ||
      (tracking === '' ? await explainFirstPush(folder, error, remote, theirs) : error)
    )
  }
}

type PushSettings = {
  /** The remote that the branch's own settings, or the user's for all branches, name for pushes; else the one it follows. */
  to: string
  isForPushes: boolean
  /** In place of a remote. `gh pr checkout` notes the contributor's fork so. */
  isAddress: boolean
  /** What the branch is called there. */
  theirs: string
}

async function readPushSettings(folder: string, branch: string, tracking: string): Promise<PushSettings> {
  const fields = '--format=%(push:remotename)%00%(upstream:remotename)'
  const [to = '', from] = (await git(folder, ['for-each-ref', fields, `refs/heads/${branch}`]))
    .trimEnd()
    .split('\0')
  const merge = await readFollowed(folder, branch)
  // Only its author can push to a pull request itself. As a new branch here, the commits would seem to be in it.
  if (/^refs\/(?!heads\/)/.test(merge)) throw new HostError(409, 'foreign_pull_request', FOREIGN)
  const remotes = await readRemotes(await requireRepository(folder))
  const isKnown = remotes.some(({ name }) => name === to)
  const isAddress = !isKnown && tracking === '' && /[:/]/.test(to)
  const theirs = merge.replace('refs/heads/', '') || branch
  return isKnown || isAddress
    ? { to, isForPushes: to !== from, isAddress, theirs }
    : { to: '', isForPushes: false, isAddress, theirs }
}

const FOREIGN =
  'This branch is a copy of a pull request that only its author can push to. Create a branch of your own for your commits, then push that.'

/** Also where git has nothing of the branch that is followed. */
const readFollowed = async (folder: string, branch: string) =>
  (await runGit(folder, ['config', '--local', '--null', '--get', `branch.${branch}.merge`])).output
    .toString('utf8')
    .replace('\0', '')

/** Clients say "origin" for the usual one. */
async function choosePushRemote(
  folder: string,
  wanted: string | undefined,
  tracking: string,
  { to, isForPushes }: PushSettings,
): Promise<string> {
  const isUsual = wanted === undefined || wanted === 'origin'
  return to !== '' && isUsual && (isForPushes || wanted === undefined)
    ? to
    : chooseRemote(folder, wanted, tracking)
}

const followsLocalBranch = async (folder: string, branch: string) =>
  (await git(folder, ['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`])).startsWith(
    'refs/heads/',
  )

const isBehind = ({ printed }: GitFailure) => /\[rejected\].*\((fetch first|non-fast-forward)\)/.test(printed)

/**
 * The remote has what was pushed from here, until a rebase or an amended commit took its place. A pull would bring that back,
 * mostly as conflicts with what it has become.
 */
async function isRewritten(folder: string, branch: string): Promise<boolean> {
  const { ahead, behind } = await readTracking(folder, branch)
  if (ahead === 0 || behind === 0) return false
  const moves = (format: string, ref: string) =>
    git(folder, ['log', '--walk-reflogs', `--format=${format}`, ref, '--'])
  // What came by a fetch may be the work of others, which must not be replaced.
  const [lastMove = ''] = (await moves('%H%x00%gs', `${branch}@{upstream}`)).split('\n', 1)
  const [tip = '', how] = lastMove.split('\0')
  if (how !== 'update by push') return false
  // Another branch that goes to the same place may have been pushed.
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

/** Clients can only sync a branch that tracks another. A repository that a forge has made with a file in it has one. */
async function explainFirstPush(
  folder: string,
  failure: GitFailure,
  remote: string,
  branch: string,
): Promise<Error> {
  const { printed, status, code } = failure
  if (!isBehind(failure)) return failure
  // Who never had anything of this remote has begun a history of their own.
  const isRelated = await git(folder, ['for-each-ref', '--count=1', `refs/remotes/${remote}/`])
  const options = [
    ...((await isMirrored(folder, remote)) ? KEEP_BRANCHES : []),
    ...(isRelated ? [] : ['--allow-unrelated-histories']),
  ]
  const command = ['git pull --no-rebase', ...options, remote, branch].join(' ')
  const sentence = `The push was rejected: ${branch} on ${remote} has commits that you lack. Run ${command} in a terminal to get them, then push again.`
  return new HostError(status, code, withDetails(sentence, printed))
}

export async function fetchForSync(folder: string, remote: string | undefined): Promise<string | undefined> {
  const branch = await requireCurrentBranch(folder)
  const { tracking } = await readTracking(folder, branch)
  if (tracking !== '') return fetchForPull(folder, remote)
  // Who presses again may have yet to see that it is gone.
  await requireRemoteBranch(folder, branch)
  return undefined
}

/** After so long, git knows which branch it pushes, whatever is checked out next. */
const PUSH_START_MS = 3000

/** Answers with the push, once it needs the checkout no more: a hook may run tests before it for minutes. */
export async function sync(
  folder: string,
  options: Pick<PullOptions, 'rebase' | 'remote' | 'fetchedFor'>,
): Promise<{ pushed: Promise<void> }> {
  const branch = await requireCurrentBranch(folder)
  const { tracking } = await readTracking(folder, branch)
  if (tracking !== '') {
    const rebase = !options.rebase && (await isRebasedByPulls(folder, branch))
    await pull(folder, rebase ? { ...options, rebase, preserveForRebase: true } : options)
  }
  const pushed = push(folder, { remote: options.remote })
  await Promise.race([pushed, pause(PUSH_START_MS)])
  return { pushed }
}

/**
 * As the user has set `git pull` up. Only where it goes out at once: a pull with a merge is the way out where a rebase ran into
 * conflicts.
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
  // Clients say "origin" for the usual one, which may have another name here.
  if (wanted && (remotes.length === 0 || remotes.some(({ name }) => name === wanted))) return wanted
  const remote = mainRemote(remotes, tracking)
  if (remote) return checkRemote(remote.name)
  throw new HostError(409, 'no_remote', 'This repository has no remote yet. Add one first.')
}
