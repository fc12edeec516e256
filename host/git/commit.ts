import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { HostError } from '../http/hostError.ts'
import { leftAlone, listInnerRepositories, stageAll, unstageAll } from './changes.ts'
import {
  type Contents,
  freezeContents,
  listStaged,
  moveContents,
  noteCommitted,
  readBase,
  writeTree,
} from './contents.ts'
import { git, gitSucceeds, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { hookFailure } from './hookFailure.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { readChanges } from './readChanges.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import {
  authorOfPick,
  authorOfStep,
  goOnWithSequence,
  isBetweenSteps,
  rememberConflicts,
  settleConflicts,
  unfinishedCommand,
} from './unfinished.ts'

type CommitOptions = {
  message: string
  addAll: boolean
  /** What the user saw as the contents of the commit. What came since stays as it is. */
  shown?: readonly string[] | undefined
  /** Takes exactly these changes, whatever is staged or was written since. */
  contents?: Contents | undefined
  /** By which `findCommitOf` finds the commit. */
  requestId: string
}

export type MadeCommit = { sha: string; subject: string }
/** Without a parent, it is the first one. */
type FoundCommit = MadeCommit & { parent: string; tree: string }

/** Commits what is staged under the folder, or everything there. Without a reflog, the commit is made but not answered. */
export async function commit(folder: string, options: CommitOptions): Promise<MadeCommit | undefined> {
  const unsettleConflicts = await rememberConflicts(folder)
  const problem = await settleConflicts(folder)
  if (problem !== undefined) throw new HostError(409, 'open_conflicts', problem)
  const command = await unfinishedCommand(folder)
  let made: MadeCommit | undefined
  try {
    made = command
      ? await commitUnfinished(folder, options, command === 'rebase' || command === 'am')
      : await commitContents(folder, options)
  } catch (error) {
    await unsettleConflicts().catch(() => undefined)
    throw error instanceof GitFailure ? await explain(error, folder, options.shown) : error
  }
  await goOnWithSequence(folder)
  return made
}

/** A merge, or a step of a rebase, is committed as a whole and from the user's own index, where its conflicts were resolved. */
async function commitUnfinished(
  folder: string,
  options: CommitOptions,
  isStep: boolean,
): Promise<MadeCommit | undefined> {
  if (options.contents) {
    const sentence =
      'Nothing was committed, because a merge or rebase has begun meanwhile. Finish that first.'
    throw new HostError(409, 'changed_meanwhile', sentence)
  }
  const hasStaged = async () => !(await gitSucceeds(folder, ['diff', '--cached', '--quiet']))
  // A rebase that stopped for an edit waits for whatever was changed since.
  const stagesAll = options.addAll || (isStep && !(await hasStaged()))
  const before = stagesAll ? await listStaged(folder) : []
  if (stagesAll) await stageAll(folder, options.shown)
  try {
    // A step may have been committed elsewhere, or need nothing any more.
    const needsNone = isStep || (await isBetweenSteps(folder))
    if (!needsNone || (await hasStaged())) await runCommit(folder, options)
  } catch (error) {
    // The next try takes only what is staged, and would leave out what was mended for the hook that has refused.
    if (stagesAll) await unstageAll(folder, before).catch(() => undefined)
    throw error
  }
  return findCommitOf(folder, options.requestId)
}

const MAX_ATTEMPTS = 3

/**
 * Commits from a private index. A hook may take minutes, and what stood in the user's index meanwhile would go along with the commit
 * of an agent.
 */
async function commitContents(folder: string, options: CommitOptions): Promise<MadeCommit | undefined> {
  await requireFreeIndex(folder)
  let contents = options.contents
    ? await moveContents(folder, options.contents, await readBase(folder))
    : await freezeContents(folder, options)
  // Written messages are for contents of which nothing was staged.
  const indexBefore = contents.index ?? options.contents?.base ?? contents.base
  for (let attempt = 1; ; attempt += 1) {
    const { base, tree } = contents
    const outcome = await withPrivateIndex(folder, async (env) => {
      await git(folder, ['read-tree', '--reset', tree], { env })
      const run = await runCommit(folder, options, { env, script: andUpdateIndex(base) }).catch(
        (error: unknown) => {
          if (attempt < MAX_ATTEMPTS && isRefusedByHead(error)) return undefined
          throw error
        },
      )
      const made = run === undefined ? undefined : await findCommitOf(folder, options.requestId)
      const isOvertaken = run === undefined || (await takeBackMisplaced(folder, made, base))
      // Hooks may have changed files.
      const committed = { base, tree: made?.tree ?? (await writeTree(folder, env)) }
      return { made, isOvertaken, committed, isIndexBehind: run?.endsWith(BEHIND) }
    })
    if (outcome.isOvertaken) {
      contents = await moveContents(folder, outcome.committed, await readBase(folder))
      continue
    }
    if (outcome.isIndexBehind) await noteCommitted(folder, outcome.committed, indexBefore)
    return outcome.made
  }
}

const BEHIND = 'behind\n'

/**
 * The next commit would revert this one if the user's index stayed as it was. So the update belongs to the command: a hook may outlive
 * this host, and others may commit at any moment. It fails where parts of the files are staged, or while somebody holds the index.
 */
const andUpdateIndex = (base: string) =>
  `f() { git "$@" || exit; unset GIT_INDEX_FILE; git read-tree -i -m ${base} HEAD 2>/dev/null && git update-index -q --refresh || echo behind; }; f`

/** A lock that a killed git has left would keep the user's index from being updated after the commit. */
async function requireFreeIndex(folder: string): Promise<void> {
  const { gitDir } = await requireRepository(folder)
  // Git waits for it, and says what to do.
  if (existsSync(join(gitDir, 'index.lock'))) await git(folder, ['update-index', '--force-write-index'])
}

/** Somebody else has committed while the hooks ran. */
const isRefusedByHead = (error: unknown) =>
  error instanceof GitFailure && error.printed.includes("cannot lock ref 'HEAD'")

/**
 * Git reads the checked out commit when it starts. If somebody else has committed right before that, our commit stands on theirs, but
 * lacks its changes.
 */
async function takeBackMisplaced(
  folder: string,
  made: FoundCommit | undefined,
  base: string,
): Promise<boolean> {
  if (!made?.parent || made.parent === base || (await isAncestor(folder, made.sha, base))) return false
  await git(folder, ['update-ref', 'HEAD', made.parent, made.sha])
  return true
}

async function runCommit(
  folder: string,
  { message, requestId }: CommitOptions,
  { env, script }: { env?: { GIT_INDEX_FILE: string }; script?: string } = {},
): Promise<string> {
  // By standard input, since a message may be longer than an argument can be.
  // There are no comments in it, though the user's settings may look for some: "#12" names an issue.
  const args = ['commit', '--quiet', '--cleanup=whitespace', '--file=-', ...(await authorOfPick(folder))]
  const author = await authorOfStep(folder)
  const mark = { GIT_REFLOG_ACTION: `commit (${markOf(requestId)})` }
  return git(folder, args, { input: message, env: { ...author, ...mark, ...env }, script })
}

/** Git begins the line of its reflog with it. */
const markOf = (requestId: string) => `quorvane-${requestId.replace(/[^\w-]/g, '')}`

/**
 * The commit that was made for a request, also by an earlier run of the host, or by a hook that has outlived it. `after` is the commit
 * that was checked out before: hooks leave the same mark when they reset to it.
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
  // Its own complaints begin differently.
  if (failure.exitCode !== 1 || /^(fatal|Aborting commit)/m.test(printed)) return failure
  return (await hookFailure(folder, failure, ['pre-commit', 'prepare-commit-msg', 'commit-msg'])) ?? failure
}

/** By what is left of that which was to be committed: git also lists the rest, and what lies elsewhere in the repository. */
async function explainNothing(folder: string, shown: readonly string[] | undefined): Promise<Error> {
  const isMeant = (path: string) => !shown || shown.includes(path)
  const inner = (await listInnerRepositories(folder)).find(isMeant)
  // It stands among the changes all the same.
  if (inner !== undefined) return new HostError(409, 'nothing_to_commit', leftAlone(inner))
  const submodules = new Set(await listLinks(folder))
  const { files } = await readChanges(folder, { staged: false })
  const left = files.filter(({ path }) => isMeant(path))
  if (left.length === 0 || !left.every(({ path }) => submodules.has(path)))
    return new HostError(409, 'nothing_to_commit', 'There is nothing to commit.')
  const sentence = 'What has changed lies in a submodule. Commit it there first.'
  return new HostError(409, 'submodule_changed', sentence)
}
