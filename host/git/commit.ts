import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { HostError } from '../http/hostError.ts'
import { leftAlone, listInnerRepositories, stageAll, unstageAll } from './changes.ts'
import {
  type Contents,
  freezeContents,
  listStaged,
  moveContents,
  updateIndexAfterCommit,
  readBase,
  writeTree,
} from './contents.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { hookFailure } from './hookFailure.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { readChanges } from './readChanges.ts'
import { currentBranch } from './readHead.ts'
import { requireRepository } from './repository.ts'
import { type AsSeen, requireBranchOfCommit, requireSeenRevisions } from './requireAsSeen.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import {
  authorOfPick,
  authorOfStep,
  continueSequence,
  isBetweenSteps,
  rememberConflicts,
  stageResolvedConflicts,
  unfinishedCommand,
} from './unfinished.ts'

type CommitOptions = {
  message: string
  addAll: boolean
  /**
   * The files that the user saw as the contents of the commit. An agent may have changed others since then,
   * so only these are committed.
   */
  shown?: readonly string[] | undefined
  /**
   * Commits exactly these changes, which were recorded earlier, whatever was staged or written after that.
   */
  contents?: Contents | undefined
  /** The branch and the versions of files that the user saw. Older clients don't send them. */
  asSeen?: AsSeen
  /** Identifies the commit for `findCommitOf`. */
  requestId: string
}

export type MadeCommit = { sha: string; subject: string }
/** `parent` is empty for the first commit. */
type FoundCommit = MadeCommit & { parent: string; tree: string }

/**
 * Commits what is staged in the folder, or all changes there. If the repository keeps no reflog, returns
 * undefined, because the new commit can't be found.
 */
export async function commit(folder: string, options: CommitOptions): Promise<MadeCommit | undefined> {
  await requireBranchOfCommit(folder, options.asSeen?.branch)
  const requireUnwritten = await requireSeenRevisions(folder, options.asSeen, options.addAll)
  const restoreConflicts = await rememberConflicts(folder)
  const problem = await stageResolvedConflicts(folder)
  if (problem !== undefined) throw new HostError(409, 'open_conflicts', problem)
  const command = await unfinishedCommand(folder)
  let made: MadeCommit | undefined
  try {
    made = command
      ? await commitUnfinished(folder, options, command === 'rebase' || command === 'am')
      : await commitContents(folder, options, requireUnwritten)
  } catch (error) {
    await restoreConflicts().catch(() => undefined)
    throw error instanceof GitFailure ? await explain(error, folder, options.shown) : error
  }
  await continueSequence(folder)
  return made
}

/**
 * Commits an unfinished merge or rebase step as a whole, from the user's own index, in which
 * the conflicts were resolved.
 */
async function commitUnfinished(
  folder: string,
  options: CommitOptions,
  isStep: boolean,
): Promise<MadeCommit | undefined> {
  if (options.contents) {
    const sentence =
      'Nothing was committed, because a merge or rebase has begun in the meantime. Finish that first.'
    throw new HostError(409, 'changed_meanwhile', sentence)
  }
  const hasStaged = async () => !(await gitSucceeds(folder, ['diff', '--cached', '--quiet']))
  // If a rebase has stopped to let the user edit a commit, and nothing is staged, include everything that was
  // changed since then.
  const stagesAll = options.addAll || (isStep && !(await hasStaged()))
  const before = stagesAll ? await listStaged(folder) : []
  if (stagesAll) await stageAll(folder, options.shown)
  try {
    // During a rebase or a series of cherry-picks, the step may already be committed, or may have become
    // empty. So it is no error if there is nothing to commit.
    const needsNone = isStep || (await isBetweenSteps(folder))
    if (!needsNone || (await hasStaged())) await runCommit(folder, options)
  } catch (error) {
    // If a hook has refused the changes, unstage them again. Otherwise, the next attempt would commit only
    // these staged versions, without what the user has fixed in the meantime.
    if (stagesAll) await unstageAll(folder, before).catch(() => undefined)
    throw error
  }
  return findCommitOf(folder, options.requestId)
}

const MAX_ATTEMPTS = 3

/**
 * Commits from a private index instead of the user's. A hook may take minutes, and if an agent committed in
 * that time, its commit would include everything in the user's index.
 */
async function commitContents(
  folder: string,
  options: CommitOptions,
  requireUnwritten: () => Promise<void>,
): Promise<MadeCommit | undefined> {
  await requireFreeIndex(folder)
  const branch = options.asSeen?.branch ?? (await currentBranch(folder))
  let contents = options.contents
    ? await moveContents(folder, options.contents, await readBase(folder))
    : await freezeContents(folder, options)
  await requireUnwritten()
  // If a client has sent the contents, they don't include the state of the user's index. But nothing was
  // staged when they were recorded, so the index was the same as `base`.
  const indexBefore = contents.index ?? options.contents?.base ?? contents.base
  for (let attempt = 1; ; attempt += 1) {
    const { base, tree } = contents
    await requireBranchOfCommit(folder, branch)
    const outcome = await withPrivateIndex(folder, async (env) => {
      await git(folder, ['read-tree', '--reset', tree], { env })
      const run = await runCommit(folder, options, { env, script: andUpdateIndex(base) }).catch(
        (error: unknown) => {
          if (attempt < MAX_ATTEMPTS && isRefusedByHead(error)) return undefined
          throw error
        },
      )
      const made = run === undefined ? undefined : await findCommitOf(folder, options.requestId)
      // Hooks may have changed the files, so use what was really committed.
      const committed = { base, tree: made?.tree ?? (await writeTree(folder, env)) }
      const isWrong = made !== undefined && (await isMisplaced(folder, made, { base, branch }))
      if (isWrong) await takeBack(folder, made, indexBefore)
      const isOvertaken = run === undefined || isWrong
      return { made, isOvertaken, committed, isIndexBehind: run?.endsWith(BEHIND) }
    })
    if (outcome.isOvertaken) {
      contents = await moveContents(folder, outcome.committed, await readBase(folder))
      continue
    }
    if (outcome.isIndexBehind) await updateIndexAfterCommit(folder, outcome.committed, indexBefore)
    return outcome.made
  }
}

const BEHIND = 'behind\n'

/**
 * A shell script that commits, and then updates the user's index. Without the update, the user's next commit
 * would revert this one. Both happen in one command, since a hook may outlive the host, and others may commit
 * at any time.
 *
 * Prints "behind" if the index can't be updated, because files are partially staged or another program has
 * locked it.
 */
const andUpdateIndex = (base: string) =>
  `f() { git "$@" || exit; unset GIT_INDEX_FILE; git read-tree -i -m ${base} HEAD 2>/dev/null && git update-index -q --refresh || echo behind; }; f`

/**
 * Throws if the index is locked. A killed Git may have left the lock, which would keep the user's index from
 * being updated after the commit.
 */
async function requireFreeIndex(folder: string): Promise<void> {
  const { gitDir } = await requireRepository(folder)
  // Run a command that needs the lock. The host retries it for a moment, and then its error explains what to
  // do.
  if (existsSync(join(gitDir, 'index.lock'))) await git(folder, ['update-index', '--force-write-index'])
}

/** Whether someone else has committed while the hooks ran. */
const isRefusedByHead = (error: unknown) =>
  error instanceof GitFailure && error.printed.includes("cannot lock ref 'HEAD'")

/**
 * Whether someone else has committed right before us, or switched the branch while a hook ran. In the first
 * case, our commit lacks their changes, and so reverts them.
 */
async function isMisplaced(
  folder: string,
  { sha, parent }: FoundCommit,
  { base, branch }: { base: string; branch: string },
): Promise<boolean> {
  if (!parent) return false
  if (parent !== base) return !(await isAncestor(folder, sha, base))
  return (
    branch !== '' &&
    (await currentBranch(folder)) !== branch &&
    !(await isAncestor(folder, sha, `refs/heads/${branch}`))
  )
}

/** Undoes our own commit, and stages again only what was staged before. */
async function takeBack(folder: string, { sha, parent, tree }: FoundCommit, indexBefore: string) {
  await git(folder, ['update-ref', 'HEAD', parent, sha])
  // Git refuses this if somebody has staged other changes to the same files. These stay staged then.
  await runGit(folder, ['read-tree', '-i', '-m', tree, indexBefore])
}

async function runCommit(
  folder: string,
  { message, requestId }: CommitOptions,
  { env, script }: { env?: { GIT_INDEX_FILE: string }; script?: string } = {},
): Promise<string> {
  // Pass the message on stdin, because it may be too long for an argument. Keep lines that begin with "#",
  // whatever the user's settings say: "#12" refers to an issue.
  const args = ['commit', '--quiet', '--cleanup=whitespace', '--file=-', ...(await authorOfPick(folder))]
  const author = await authorOfStep(folder)
  const mark = { GIT_REFLOG_ACTION: `commit (${markOf(requestId)})` }
  return git(folder, args, { input: message, env: { ...author, ...mark, ...env }, script })
}

/** The text that identifies the request in the commit's entry in the reflog. */
const markOf = (requestId: string) => `quorvane-${requestId.replace(/[^\w-]/g, '')}`

/**
 * Finds the commit that was made for a request, even by an earlier run of the host or a hook that outlived
 * it. The commit's entry in the reflog contains the request's id.
 *
 * `after` is the commit that was checked out before the request. It never counts as the result, although a
 * hook that resets to it adds an entry with the same id.
 */
export async function findCommitOf(
  folder: string,
  requestId: string,
  after?: string,
): Promise<FoundCommit | undefined> {
  const search = ['--fixed-strings', `--grep-reflog=(${markOf(requestId)})`, '--max-count=1']
  const args = ['log', '--walk-reflogs', ...search, '--format=%H%x00%P%x00%T%x00%s', 'HEAD', '--']
  const { exitCode, output } = await runGit(folder, args)
  const [sha = '', parent = '', tree = '', subject = ''] = output.toString('utf8').trimEnd().split('\0')
  if (exitCode !== 0 || sha === '') return undefined
  if (after && (await isAncestor(folder, sha, after))) return undefined
  return { sha, parent, tree, subject }
}

const isAncestor = (folder: string, commit: string, of: string) =>
  gitSucceeds(folder, ['merge-base', '--is-ancestor', commit, of])

async function explain(
  failure: GitFailure,
  folder: string,
  shown: readonly string[] | undefined,
): Promise<Error> {
  const { printed } = failure
  if (/nothing (added )?to commit|no changes added to commit/.test(printed))
    return explainNothing(folder, shown)
  // Errors with another exit code or one of these words are by Git itself. All others are by a hook.
  if (failure.exitCode !== 1 || /^(fatal|Aborting commit)/m.test(printed)) return failure
  return (await hookFailure(folder, failure, ['pre-commit', 'prepare-commit-msg', 'commit-msg'])) ?? failure
}

/**
 * Explains why there is nothing to commit. Only looks at the changes that the user wanted to commit, while
 * Git also lists others in the repository.
 */
async function explainNothing(folder: string, shown: readonly string[] | undefined): Promise<Error> {
  const isMeant = (path: string) => !shown || shown.includes(path)
  const inner = (await listInnerRepositories(folder)).find(isMeant)
  // Nested repositories are listed among the changes, but left out when all changes are committed.
  if (inner !== undefined) return new HostError(409, 'nothing_to_commit', leftAlone(inner))
  const submodules = new Set(await listLinks(folder))
  const { files } = await readChanges(folder, { staged: false })
  const left = files.filter(({ path }) => isMeant(path))
  if (left.length === 0 || !left.every(({ path }) => submodules.has(path)))
    return new HostError(409, 'nothing_to_commit', 'There is nothing to commit.')
  const sentence = 'The changes are in a submodule. Commit them there first.'
  return new HostError(409, 'submodule_changed', sentence)
}
