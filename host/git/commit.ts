import { HostError } from '../http/hostError.ts'
import { FROM_INPUT, leftAlone, listInnerRepositories, stageAll, unstageAll } from './changes.ts'
import { git, gitSucceeds, LITERAL } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { hookFailure } from './hookFailure.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { HERE, OUTSIDE, readChanges } from './readChanges.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import {
  authorOfPick,
  authorOfStep,
  goOnWithSequence,
  rememberConflicts,
  settleConflicts,
  unfinishedCommand,
} from './unfinished.ts'

type CommitOptions = {
  message: string
  addAll: boolean
  /** What the user saw as the contents of the commit. What came since stays as it is. */
  shown?: readonly string[] | undefined
}

/** Commits what is staged under the folder, or everything there. */
export async function commit(folder: string, options: CommitOptions): Promise<void> {
  const unsettleConflicts = await rememberConflicts(folder)
  const problem = await settleConflicts(folder)
  if (problem !== undefined) throw new HostError(409, 'open_conflicts', problem)
  const isStep = (await unfinishedCommand(folder)) === 'rebase'
  const hasStaged = () => gitSucceeds(folder, ['diff', '--cached', '--quiet']).then((isSame) => !isSame)
  // A rebase that stopped for an edit waits for whatever was changed since.
  const stagesAll = options.addAll || (isStep && !(await hasStaged()))
  const before = stagesAll ? await listStaged(folder) : []
  if (stagesAll) await stageAll(folder, options.shown)
  try {
    // A step may have been committed elsewhere, or need nothing any more.
    if (!isStep || (await hasStaged())) await commitStaged(folder, options)
  } catch (error) {
    // The next try takes only what is staged, and would leave out what was mended for the hook that has refused.
    if (stagesAll) await unstageAll(folder, before).catch(() => undefined)
    await unsettleConflicts().catch(() => undefined)
    throw error instanceof GitFailure ? await explain(error, folder, options.shown) : error
  }
  await goOnWithSequence(folder)
}

const MAX_LOOKED_AT = 100

/** Whether the user's commit with this message has reached the branch since. Others may write the same. */
export async function hasCommit(
  folder: string,
  { message, after }: { message: string; after?: string | undefined },
): Promise<boolean> {
  const identity = await git(folder, ['var', 'GIT_COMMITTER_IDENT']).catch(() => '')
  const [committer = ''] = /<.*>/.exec(identity) ?? []
  const range = after ? `${after}..HEAD` : 'HEAD'
  const own = ['--no-use-mailmap', '--fixed-strings', `--committer=${committer}`]
  const args = ['log', '-z', `--max-count=${MAX_LOOKED_AT}`, '--format=%B', ...own, range, '--']
  // There may be no commit at all.
  const log = await git(folder, args).catch(() => '')
  return log.split('\0').some((made) => isMadeFrom(linesOf(message), linesOf(made)))
}

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim().replace(/\s+/g, ' '))
    .filter(Boolean)

/** Hooks put the number of an issue in front, and trailers at the end. */
function isMadeFrom([subject, ...body]: string[], [madeSubject = '', ...madeBody]: string[]): boolean {
  return (
    [madeSubject, madeSubject.replace(/^\S*\d\S* ([-:|] )?/, '')].includes(subject!) &&
    body.every((line, index) => line === madeBody[index]) &&
    madeBody.slice(body.length).every((line) => /^[\w-]+(:| #\d)/.test(line))
  )
}

async function commitStaged(folder: string, { message, shown }: CommitOptions): Promise<void> {
  // By standard input, since a message may be longer than an argument can be.
  // There are no comments in it, though the user's settings may look for some: "#12" names an issue.
  const args = ['commit', '--quiet', '--cleanup=whitespace', '--file=-', ...(await authorOfPick(folder))]
  const author = await authorOfStep(folder)
  const run = (env = {}) => git(folder, args, { input: message, env: { ...author, ...env } })
  const later = shown ? await stagedBeside(folder, new Set(shown)) : []
  const isMixed = later.length > 0 || (await hasStagedOutside(folder))
  // A merge is committed as a whole.
  if (!isMixed || (await unfinishedCommand(folder))) {
    await run()
    return
  }
  await withPrivateIndex(folder, async (env) => {
    await git(folder, ['reset', '--quiet', '--', ...OUTSIDE], { env })
    if (later.length > 0)
      await git(folder, [LITERAL, 'reset', '--quiet', ...FROM_INPUT], { env, input: later.join('\0') })
    await run(env)
  })
  // A hook may have changed what was committed, and the user's own index doesn't know yet.
  await unstageAll(folder, later)
}

async function listStaged(folder: string): Promise<string[]> {
  const args = ['diff', '--cached', '--name-only', '--no-renames', '--relative', '-z', ...HERE]
  return (await git(folder, args)).split('\0').filter(Boolean)
}

/** An agent may have staged more at the very moment. */
const stagedBeside = async (folder: string, shown: ReadonlySet<string>) =>
  (await listStaged(folder)).filter((path) => !shown.has(path))

const hasStagedOutside = async (folder: string) =>
  (await requireRepository(folder)).prefix !== '' &&
  !(await gitSucceeds(folder, ['diff', '--cached', '--quiet', '--', ...OUTSIDE]))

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
