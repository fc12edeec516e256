import { mkdtemp } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { OnlyHere } from '../../renderer/contracts/records/git/onlyHere.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { discardFolder } from '../discardFolder.ts'
import { isInside } from '../files/projectPath.ts'
import { decodeLines } from '../files/textEncoding.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { ownHomeFolder } from '../ownHomeFolder.ts'
import { findRemoteBranch, hasBranch, runWithLocalOrRemoteBranch } from './branches.ts'
import { checkRef } from './checkNames.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { git, gitSucceeds, runGit, type GitResult } from './git.ts'
import { GitFailure, listSome } from './gitFailure.ts'
import { abortUnfinished } from './abortUnfinished.ts'
import { mergeHookFailure } from './hookFailure.ts'
import { isPushed } from './keptElsewhere.ts'
import { withOverwrittenKept } from './keepOverwritten.ts'
import { listOnlyHere } from './listOnlyHere.ts'
import { findMergeObstacle } from './mergeObstacle.ts'
import { currentBranch } from './readHead.ts'
import { findCheckout, requireRepository } from './repository.ts'
import { stashChanges, stillInStash } from './stash.ts'
import { BEFORE_MERGE, findConflictingStash } from './stashList.ts'
import { listConflicts, stageResolvedConflicts, unfinishedCommand } from './unfinished.ts'
import {
  leftInStashSentence,
  STASH_CONFLICTS,
  type StashOutcome,
  takeBackConflicts,
  unstashChanges,
} from './unstash.ts'
import { MERGE_FOLDER } from './isFolderDeleted.ts'
import { listWorktrees } from './worktrees.ts'

const OVERTAKEN =
  'Something has changed here in the meantime, so nothing was aborted. Take a look, then try again.'
const CONFLICTS = 'The merge has conflicts. Resolve them, then commit.'

type MergeToSource = {
  worktreeFolder: string
  worktreeBranch: string
  sourceBranch: string
  expectedWorktreeCommit?: string | undefined
  keepsWorktree?: boolean | undefined
}

/**
 * Merges a worktree's branch into the branch that it was created from. If there are
 * conflicts, the merge is undone.
 */
export async function mergeToSource(
  folder: string,
  { worktreeFolder, worktreeBranch, sourceBranch, expectedWorktreeCommit, keepsWorktree }: MergeToSource,
): Promise<ProcedureResult<'gitMergeToSource'>> {
  const branch = checkRef(worktreeBranch)
  const commit = (await git(folder, ['rev-parse', '--verify', `refs/heads/${branch}`])).trim()
  if (expectedWorktreeCommit !== undefined && commit !== expectedWorktreeCommit) {
    return {
      merged: false,
      error: 'The worktree has new commits since you decided to merge it. Review them first.',
    }
  }
  // Refuse the merge if the worktree is on another branch. It may be removed right after the merge, together
  // with everything that wasn't merged.
  const present = await currentBranch(worktreeFolder)
  if (present !== branch) {
    return { merged: false, error: `The worktree is no longer on "${branch}", so nothing was merged.` }
  }
  // If the worktree is kept after the merge, none of its files can get lost. Then only look for work that
  // should be in its commits, but isn't: uncommitted changes, and linked repositories.
  const [obstacle] = await listOnlyHere(worktreeFolder, keepsWorktree ? ['changes', 'links'] : undefined)
  if (obstacle) return { merged: false, error: await describeObstacle(worktreeFolder, obstacle) }
  return withCheckout(folder, checkRef(sourceBranch), async (checkout) => {
    if ((await unfinishedCommand(checkout)) || (await listConflicts(checkout)).length > 0) {
      return { merged: false, error: `Another merge into "${sourceBranch}" is not finished yet.` }
    }
    const unpushed = await listUnpushedSubmodules(checkout, worktreeFolder, branch)
    if (unpushed.length > 0) {
      const error = `Submodules have commits that exist only in this worktree: ${unpushed.join(', ')}. Push those submodules, then merge again.`
      return { merged: false, error }
    }
    const result = await merge(checkout, branch)
    if (result.exitCode === 0) return { merged: true }
    const conflictFiles = await listConflicts(checkout)
    if (await unfinishedCommand(checkout)) await git(checkout, ['merge', '--abort'])
    if (conflictFiles.length > 0) {
      const error = `The merge has conflicts, so it was undone. Pull from "${sourceBranch}" into the worktree, resolve them there, then merge again.`
      return { merged: false, error, conflictFiles }
    }
    const failure = new GitFailure(['merge'], result)
    const refusal = await mergeHookFailure(checkout, failure)
    if (refusal) throw refusal
    const { printed, sentence } = failure
    // Name the folder with the uncommitted changes, because Git's message doesn't. It isn't the worktree, at
    // which the user is looking.
    const error = /would be overwritten/.test(printed)
      ? `Uncommitted changes in ${checkout} are in the way of the merge. Commit or discard them, then merge again.`
      : sentence
    return { merged: false, error }
  })
}

async function describeObstacle(worktreeFolder: string, { kind, paths }: OnlyHere): Promise<string> {
  const names = listSome(paths)
  switch (kind) {
    case 'changes': {
      // Clients only show changes inside the project. If all changes are outside, list the files, because the
      // user wouldn't find them otherwise.
      const { prefix } = await requireRepository(worktreeFolder)
      return paths.some((path) => path.startsWith(prefix))
        ? 'The worktree has uncommitted changes. Commit or discard them first.'
        : `The worktree has uncommitted changes outside this project: ${names}. Commit or discard them there first.`
    }
    case 'worktrees':
      return `Worktrees inside this one have uncommitted changes: ${names}. Commit them there, or remove those worktrees.`
    case 'submodules':
      return `Submodules have changes that aren't committed here: ${names}. Commit or discard them there first.`
    case 'repositories':
      return `Repositories inside the worktree have work that exists nowhere else: ${names}. Move them out of the worktree, or delete their .git folders to commit their files.`
    case 'links':
      return `The branch has only links to these folders, not their files: ${names}. Move them out of the worktree. Or run "git rm --cached" on them, delete their .git folders, and commit their files.`
  }
}

/**
 * Lists submodules with unpushed commits that the merge would refer to. A worktree has its own
 * repositories for its submodules, and these are deleted with it. The source branch would then refer to
 * commits that no longer exist.
 */
async function listUnpushedSubmodules(checkout: string, worktreeFolder: string, branch: string) {
  const { root, gitDir } = await requireRepository(worktreeFolder)
  const form = ['--raw', '--no-abbrev', '--no-renames', '-z']
  const changes = await runGit(checkout, ['diff', ...form, `HEAD...refs/heads/${branch}`])
  const found: string[] = []
  for (const change of decodeLines(changes.output).matchAll(/:\d+ 160000 \w+ (\w+) \w\0([^\0]+)/g)) {
    const [, commit = '', path = ''] = change
    const commonDir = (await findCheckout(join(root, path)))?.commonDir
    if (commonDir === undefined || !isInside(gitDir, commonDir)) continue
    // If the commit was never fetched here, Git fails. Count it as pushed then, because someone else must
    // have made and pushed it.
    if (!(await isPushed(join(root, path), commit).catch(() => true))) found.push(path)
  }
  return found
}

/**
 * Runs work in a checkout of the branch, which a merge needs. If the branch isn't checked out anywhere,
 * creates a temporary worktree.
 */
async function withCheckout<T>(
  folder: string,
  branch: string,
  work: (checkout: string) => Promise<T>,
): Promise<T> {
  const present = (await listWorktrees(folder)).find((worktree) => worktree.branch === branch)
  if (present) return work(present.root)
  // Hooks may run here, and many of their tools also load files from the folders above. In the system's temporary
  // folder, these could be another user's.
  const parent = await mkdtemp(join(ownHomeFolder(), `${MERGE_FOLDER}${process.pid}-`))
  const checkout = join(parent, 'checkout')
  try {
    await runWithLocalOrRemoteBranch(folder, branch, ['worktree', 'add', '--quiet', '--', checkout, branch])
    return await work(checkout)
  } finally {
    await runGit(folder, ['worktree', 'remove', '--force', '--', checkout])
    await discardFolder(parent)
  }
}

/**
 * Removes worktrees that a killed host has left behind in the middle of a merge. They would keep their branch
 * from being checked out elsewhere.
 */
export async function removeLeftMerges({ catalog }: Pick<HostContext, 'catalog'>): Promise<void> {
  const folders = catalog.projects().map(({ location }) => locationHostPath(location))
  const removals = folders.map((folder) =>
    inCheckoutQueue(folder, async () => {
      for (const { root } of await listWorktrees(folder)) {
        if (!isLeftMerge(root)) continue
        await runGit(folder, ['worktree', 'remove', '--force', '--force', '--', root])
        await discardFolder(dirname(root))
      }
      // Ignore errors: the project's folder may be deleted, or not be a repository.
    }).catch(() => undefined),
  )
  await Promise.all(removals)
}

/**
 * Whether a temporary worktree is left over from a merge during which the host was killed. Its name contains
 * the process id of that host. This can also be the id of the current host, because in a container, a
 * restarted host often gets the same one. The current host has only just started, so it hasn't created the
 * worktree.
 */
function isLeftMerge(checkout: string): boolean {
  const [, name] = checkout.split(MERGE_FOLDER)
  if (name === undefined) return false
  const owner = Number.parseInt(name, 10)
  try {
    return owner === process.pid || !process.kill(owner, 0)
  } catch {
    return true
  }
}

/** Merges the source branch into a worktree. Conflicts stay there for the user to resolve. */
export async function pullFromSource(
  folder: string,
  { sourceBranch, preserveLocalChanges }: { sourceBranch: string; preserveLocalChanges: boolean },
): Promise<ProcedureResult<'gitPullFromSource'>> {
  const branch = checkRef(sourceBranch)
  const stash = preserveLocalChanges ? await stashChanges(folder, `${BEFORE_MERGE} ${branch}`) : undefined
  const result = await merge(folder, branch).catch(async (error: unknown) => {
    // The merge was refused before it began, so restore the stashed changes.
    const isRestored = stash === undefined || (await unstashChanges(folder, stash)).stashReapplied
    throw isRestored ? error : new HostError(409, 'stash_preserved', stillInStash(stash))
  })
  const conflictFiles = await listConflicts(folder)
  if (conflictFiles.length > 0) {
    // The stashed changes are restored once the merge is committed or aborted.
    const waiting = stash === undefined ? {} : { stashCommit: stash }
    return { merged: false, conflicting: true, error: CONFLICTS, conflictFiles, ...waiting }
  }
  const outcome = stash === undefined ? undefined : await unstashChanges(folder, stash)
  if (result.exitCode !== 0) {
    const failure = new GitFailure(['merge'], result)
    const refusal = outcome?.stashPreserved ? undefined : await mergeHookFailure(folder, failure)
    if (refusal) throw refusal
    const needsStash =
      !preserveLocalChanges && /would be overwritten|uncommitted changes/.test(failure.printed)
    return { merged: false, needsStash, error: failure.sentence, ...preserved(outcome) }
  }
  if (outcome?.reapplyConflicting) {
    const files = await listConflicts(folder)
    return {
      merged: false,
      conflicting: true,
      error: STASH_CONFLICTS,
      conflictFiles: files,
      ...preserved(outcome),
    }
  }
  return { merged: true, ...preserved(outcome) }
}

const preserved = ({ stashPreserved, keptStash, leftInStash }: StashOutcome = {}) =>
  stashPreserved
    ? { stashPreserved, ...(keptStash && { keptStash }), ...(leftInStash && { leftInStash }) }
    : {}

export async function abortMerge(
  folder: string,
  stash: string | undefined,
  asSeen?: ProcedurePayload<'gitAbortMerge'>['asSeen'],
): Promise<StashOutcome> {
  const command = await unfinishedCommand(folder)
  // If there are conflicts, but no unfinished merge or rebase, they mostly come from restoring a stash. The
  // stash still exists in this case.
  const isPutBack = command === undefined && (await listConflicts(folder)).length > 0
  if (asSeen && (command || isPutBack)) {
    const headSha = (await git(folder, ['rev-parse', 'HEAD'])).trim()
    if (command !== asSeen.command || headSha !== asSeen.headSha)
      throw new HostError(409, 'overtaken', OVERTAKEN)
  }
  const origin = isPutBack ? await findConflictingStash(folder) : undefined
  if (origin !== undefined) return takeBackConflicts(folder, origin)
  // If someone else has already aborted the merge, aborting again would discard what was staged since.
  if (command || isPutBack) await abortUnfinished(folder, command)
  return stash === undefined ? {} : unstashChanges(folder, stash)
}

export async function finishMerge(
  folder: string,
  stash: string | undefined,
): Promise<ProcedureResult<'gitFinishMerge'>> {
  const problem = await stageResolvedConflicts(folder)
  if (problem !== undefined) return { success: false, error: problem }
  const result = await runGit(folder, ['commit', '--quiet', '--no-edit'])
  if (result.exitCode !== 0) return { success: false, error: new GitFailure(['commit'], result).sentence }
  const outcome = stash === undefined ? {} : await unstashChanges(folder, stash)
  if (outcome.reapplyConflicting) return { success: false, error: STASH_CONFLICTS }
  if (stash === undefined || !outcome.stashPreserved) return { success: true }
  const error = outcome.leftInStash ? leftInStashSentence(outcome.leftInStash) : stillInStash(stash)
  return { success: false, error }
}

async function merge(folder: string, branch: string): Promise<GitResult> {
  const remote = (await hasBranch(folder, branch)) ? undefined : await findRemoteBranch(folder, branch)
  // If a tag has the same name as the branch, Git would merge the tag. Only use the full name `refs/heads/…`
  // in that case, because it appears in the commit's message.
  const isTagToo = await gitSucceeds(folder, ['show-ref', '--verify', '--quiet', `refs/tags/${branch}`])
  const name = remote ?? (isTagToo ? `refs/heads/${branch}` : branch)
  // The user's settings may ask for a merge without a commit, or one that leaves local changes in the stash.
  // Both would be reported as a complete merge here.
  const args = ['merge', '--quiet', '--no-edit', '--commit', '--no-squash', name]
  const run = () => runGit(folder, ['-c', 'merge.autoStash=false', ...args])
  return (await findMergeObstacle(folder, name)) ?? withOverwrittenKept(folder, name, run)
}
