import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { isUnsafeFile, readForeignTextSync } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { git, gitSucceeds, LITERAL, OUTPUT_TOO_LARGE, runGit } from './git.ts'
import { GitFailure, listSome } from './gitFailure.ts'
import { HERE } from './readChanges.ts'
import { requireRepository, type Repository } from './repository.ts'
import { stage } from './stage.ts'

/**
 * Files in the Git folder that show which command is unfinished, such as a merge with conflicts. The rebase
 * comes first, because its steps also create the files of other commands.
 */
const SIGNS = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply/applying', 'am'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const

export type UnfinishedCommand = (typeof SIGNS)[number][1]

/** Returns the command that was started in a checkout, but neither finished nor aborted. */
export async function unfinishedCommand(folder: string): Promise<UnfinishedCommand | undefined> {
  const { gitDir } = await requireRepository(folder)
  return SIGNS.find(([name]) => existsSync(join(gitDir, name)))?.[1] ?? readSequencer(gitDir)
}

/** Returns the command if several commits are being picked or reverted. */
function readSequencer(gitDir: string): 'cherry-pick' | 'revert' | undefined {
  const steps = join(gitDir, 'sequencer/todo')
  if (!existsSync(steps)) return undefined
  return readForeignTextSync(steps).startsWith('revert') ? 'revert' : 'cherry-pick'
}

/**
 * Whether a cherry-pick or revert of several commits only has to be continued, because its last step was
 * committed in a terminal.
 */
export async function isBetweenSteps(folder: string): Promise<boolean> {
  const { gitDir } = await requireRepository(folder)
  return !SIGNS.some(([name]) => existsSync(join(gitDir, name))) && readSequencer(gitDir) !== undefined
}

/** Returns the message for the next commit, as Git would show it in an editor. */
export function unfinishedMessage({ gitDir }: Repository): string | undefined {
  const files = ['MERGE_MSG', 'rebase-merge/message', 'rebase-apply/final-commit']
  const file = files.map((name) => join(gitDir, name)).find(existsSync)
  // Git appends the list of conflicts as comments, which are only meant for an editor. "#12" at the start of
  // a line is no comment, but refers to an issue.
  const message = file && readForeignTextSync(file).replace(/^#(?:[ \t].*)?(?:\n|$)/gm, '')
  return message?.trim() || undefined
}

/**
 * Returns the unfinished command if it is a rebase or `git am`, or picks or reverts several commits. It has
 * to be continued after each manual commit.
 */
async function unfinishedSequence(folder: string): Promise<string | undefined> {
  const command = await unfinishedCommand(folder)
  if (command === 'rebase' || command === 'am') return command
  return readSequencer((await requireRepository(folder)).gitDir)
}

/** Whether `git am` couldn't apply the current patch, and nothing was committed since. */
async function isPatchPending(folder: string): Promise<boolean> {
  const { gitDir } = await requireRepository(folder)
  const file = join(gitDir, 'rebase-apply/abort-safety')
  if (!existsSync(file)) return false
  return readForeignTextSync(file).trim() === (await git(folder, ['rev-parse', 'HEAD'])).trim()
}

/**
 * Continues a rebase, or another command with several steps, after the user has committed one of them.
 * Otherwise, the branch would lack these commits, because a rebase only moves it after the last step.
 */
export async function continueSequence(folder: string): Promise<void> {
  const command = await unfinishedSequence(folder)
  if (command === undefined) return
  // If there are unstaged changes, Git would ask to resolve conflicts, although there are none.
  if (command === 'rebase' && !(await gitSucceeds(folder, ['diff', '--quiet', '--ignore-submodules']))) {
    throw new HostError(
      409,
      'sequence_stopped',
      'This step of the rebase is committed. It continues once the other changes are committed, too.',
    )
  }
  const { gitDir } = await requireRepository(folder)
  const isOfPatches = existsSync(join(gitDir, 'rebase-apply'))
  if (command === 'am' && (await isPatchPending(folder))) {
    const resolved = await git(folder, ['ls-files', '--resolve-undo', '--', ':/'])
    // If the user has resolved conflicts of this patch, and nothing is left to commit, the patch can be
    // skipped. If there were no conflicts to resolve, the patch's changes are still missing, so it must not
    // be skipped silently.
    if (resolved === '') throw new HostError(409, 'patch_pending', PATCH_PENDING)
  }
  // When Git applies patches, `--continue` would commit the current patch. This patch is already committed
  // here, or empty, so skip it.
  const args = [command, isOfPatches ? '--skip' : '--continue']
  let result = await runGit(folder, args)
  while (result.exitCode !== 0 && command === 'rebase' && (await finishStep(folder)))
    result = await runGit(folder, args)
  const isWaiting = (await unfinishedSequence(folder)) !== undefined
  if (!isWaiting && result.exitCode === 0) return
  if (isWaiting && command === 'am') throw new HostError(409, 'sequence_stopped', NEXT_PATCH)
  if (isWaiting && (result.exitCode === 0 || (await listConflicts(folder)).length > 0)) {
    throw new HostError(
      409,
      'sequence_stopped',
      `This step of the ${command} is committed, but the next one has conflicts. Resolve them, then commit again.`,
    )
  }
  throw new GitFailure(args, result)
}

const PATCH_PENDING =
  "This patch doesn't apply, so it has changed nothing. Make its changes in the files, then commit. To skip it, run git am --skip in a terminal."
const NEXT_PATCH =
  "This patch is committed, but the next one doesn't apply. Make its changes in the files, then commit again."

/**
 * Commits a step of a rebase that Git has applied, but not committed. This happens if another program, such
 * as an agent's `git status`, has locked the index at that moment. Git has then stored no message for the
 * step, and can't continue without one. Returns whether there was such a step.
 */
async function finishStep(folder: string): Promise<boolean> {
  const steps = join((await requireRepository(folder)).gitDir, 'rebase-merge')
  if (!existsSync(join(steps, 'done')) || existsSync(join(steps, 'message'))) return false
  const [, commit] = /(?:^|\n)pick (\w+).*\n$/.exec(readForeignTextSync(join(steps, 'done'))) ?? []
  if (!commit || (await gitSucceeds(folder, ['diff', '--cached', '--quiet']))) return false
  await git(folder, ['commit', '--quiet', '--no-verify', `--reuse-message=${commit}`])
  return true
}

/**
 * Returns the author for the commit of a rebase step that had conflicts. Git would otherwise name whoever
 * resolved them as the author of the whole step.
 */
export async function authorOfStep(folder: string): Promise<Record<string, string>> {
  const { gitDir } = await requireRepository(folder)
  const isThere = (name: string) => existsSync(join(gitDir, name))
  if (isThere('rebase-apply/author-script'))
    return (await isPatchPending(folder)) ? readAuthorScript(join(gitDir, 'rebase-apply/author-script')) : {}
  // The next commit gets the step's author only if it completes the step. That isn't the case in these
  // situations:
  // - Without `MERGE_MSG`, the step is already committed, and further commits are the user's own.
  // - Without `stopped-sha`, the step is an inserted merge, which has no author to keep.
  // - With `amend`, Git has committed the step itself, and only stopped so that the user can edit it.
  if (!isThere('MERGE_MSG') || !isThere('rebase-merge/stopped-sha') || isThere('rebase-merge/amend'))
    return {}
  const args = ['log', '-1', '--no-show-signature', '--format=%an%x00%ae%x00%aI%x00', 'REBASE_HEAD']
  const [name = '', email = '', date = ''] = (await git(folder, args)).split('\0')
  // Git requires a name, which imported commits may lack. Use the email address then.
  const author = name || email
  return author ? { GIT_AUTHOR_NAME: author, GIT_AUTHOR_EMAIL: email, GIT_AUTHOR_DATE: date } : {}
}

/** Git stores the author of a patch as lines of a shell script. */
function readAuthorScript(file: string): Record<string, string> {
  const lines = readForeignTextSync(file).matchAll(/^(GIT_AUTHOR_(?:NAME|EMAIL|DATE))='(.*)'$/gm)
  return Object.fromEntries(
    Array.from(lines, ([, name = '', value = '']) => [name, value.replace(/'\\(.)'/g, '$1')]),
  )
}

/**
 * Returns options for the commit of a cherry-pick. Git uses the author of the picked commit, but refuses an
 * empty name, so these options replace such an author.
 */
export async function authorOfPick(folder: string): Promise<string[]> {
  if ((await unfinishedCommand(folder)) !== 'cherry-pick' || (await isBetweenSteps(folder))) return []
  const args = ['log', '-1', '--no-show-signature', '--format=%an%x00%ae%x00', 'CHERRY_PICK_HEAD']
  const [name, email] = (await git(folder, args)).split('\0')
  if (name) return []
  return [email ? `--author=${email} <${email}>` : '--reset-author']
}

/**
 * Lists the conflicts in the whole checkout. If the project is only a part of it,
 * paths outside start with `../`.
 */
export const listConflicts = async (folder: string): Promise<string[]> =>
  (await readVersions(folder, EVERYWHERE)).map(([path]) => path)

const EVERYWHERE = ['--', ':/'] as const

/**
 * Merges, and steps of a rebase or the like, are committed as a whole. Any other commit only includes the
 * project's folder.
 */
const placeOfCommit = async (folder: string) => ((await unfinishedCommand(folder)) ? EVERYWHERE : HERE)

/** Explains that there are conflicts outside the project, which clients don't show. */
export async function describeConflictsOutside(
  folder: string,
  list: (folder: string) => Promise<string[]> = listConflicts,
): Promise<string | undefined> {
  const outside = (await list(folder)).filter((path) => path.startsWith('../'))
  if (outside.length === 0) return undefined
  return `Some conflicts are outside this project: ${listSome(outside)}. Resolve them there to finish.`
}

/**
 * Lists conflicts that nobody has resolved yet. Git's own list also contains those that were resolved in the
 * file, but not staged yet.
 */
export async function listOpenConflicts(folder: string): Promise<string[]> {
  return openAmong(await readConflicts(folder, HERE))
}

/** Explains which conflicts outside the project prevent the next commit. The status doesn't list them. */
export const describeOpenConflictsOutside = (folder: string): Promise<string | undefined> =>
  describeConflictsOutside(folder, async () => openAmong(await readConflicts(folder, EVERYWHERE)))

/**
 * Throws if a file still has conflict markers, since staging it would mark the conflict as resolved. Doesn't
 * throw for conflicts without markers, which can only be resolved by staging.
 */
export async function refuseConflictMarkers(folder: string, path: string): Promise<void> {
  const unmerged = await git(folder, [LITERAL, 'ls-files', '--unmerged', '--', path])
  const file = join(folder, path)
  if (unmerged === '' || readMarkers(file) !== 'open') return
  const stored = await readStoredMarkers(folder, idsIn(unmerged))
  if (hasMarkersOfConflict(markersIn(readProjectText(file)), unmerged, stored))
    throw new HostError(409, 'open_conflicts', openConflicts([path]))
}

/**
 * Whether the file still has conflict markers that Git has added. A text about Git may contain such lines
 * itself, even new ones from both sides, so only count lines that neither side explains.
 */
function hasMarkersOfConflict(present: readonly string[], unmerged: string, stored: StoredMarkers): boolean {
  const [before = [], ours = [], theirs = []] = ['1', '2', '3'].map((version) => {
    const [, id = ''] = new RegExp(`^\\d+ (\\w+) ${version}\t`, 'm').exec(unmerged) ?? []
    return stored.get(id)
  })
  return present.some((line) => {
    const count = (lines: readonly string[]) => lines.filter((other) => other === line).length
    const ofBoth = count(ours) + count(theirs) - count(before)
    return count(present) > Math.max(count(ours), count(theirs), ofBoth)
  })
}

/** The lines with conflict markers in each file version, keyed by the id of its Git object. */
type StoredMarkers = Map<string, string[]>

const idsIn = (marks: string) => [...marks.matchAll(/^\d+ (\w+) \d\t/gm)].map(([, id]) => id!)

/**
 * Reads all file versions with a single command. After a large merge, one command for each would take a
 * minute.
 */
async function readStoredMarkers(folder: string, ids: readonly string[]): Promise<StoredMarkers> {
  const found: StoredMarkers = new Map()
  if (ids.length === 0) return found
  const input = ids.map((id) => `${id}\n`).join('')
  try {
    const { output } = await runGit(folder, ['cat-file', '--batch'], { input })
    let at = 0
    for (let start = 0; (start = output.indexOf('\n', at) + 1) > 0;) {
      const [id = '', , size] = output.toString('latin1', at, start).trim().split(' ')
      at = start
      // A missing object has no size. Treat it as a text without conflict markers.
      if (size === undefined) continue
      const end = start + Number(size)
      found.set(id, markersIn(output.toString('utf8', start, end)))
      at = end + 1
    }
    return found
  } catch (error) {
    if (!(error instanceof HostError) || error.code !== OUTPUT_TOO_LARGE || ids.length === 1) throw error
    const half = Math.ceil(ids.length / 2)
    const parts = [ids.slice(0, half), ids.slice(half)]
    for (const part of parts) for (const each of await readStoredMarkers(folder, part)) found.set(...each)
    return found
  }
}

/** The same text is shown for conflicts from a merge, a rebase or restored changes. */
const OPEN_CONFLICTS = 'Some files still have conflicts. Resolve them, then commit.'

const openConflicts = (paths: readonly string[]) =>
  `${OPEN_CONFLICTS}${ERROR_DETAILS_SEPARATOR}${paths.join('\n')}`

/**
 * Throws if there are open conflicts. Call this before an agent writes a commit message, which would be
 * wasted if the commit can't be made.
 */
export async function refuseOpenConflicts(folder: string): Promise<void> {
  await reopenConflicts(folder)
  const open = openAmong(await readConflicts(folder, await placeOfCommit(folder)))
  if (open.length > 0) throw new HostError(409, 'open_conflicts', openConflicts(open))
}

/**
 * Stages resolved conflicts, so that they can be committed. If any conflict is still open, stages nothing and
 * returns an explanation.
 */
export async function stageResolvedConflicts(folder: string): Promise<string | undefined> {
  await reopenConflicts(folder)
  const conflicts = await readConflicts(folder, await placeOfCommit(folder))
  const open = openAmong(conflicts)
  if (open.length > 0) return openConflicts(open)
  const paths = conflicts.map(({ path }) => path)
  if (paths.length > 0) await stage(folder, [LITERAL, 'add', '--all', '--', ...paths])
  return undefined
}

/**
 * Restores conflicts that were marked as resolved although their markers are still in the file. This happens
 * if an agent overlooks a conflict, or if someone runs `git add .` in a terminal. Git's list of resolved
 * conflicts also contains those that were committed long ago, so these are left out.
 */
async function reopenConflicts(folder: string): Promise<void> {
  const place = await placeOfCommit(folder)
  const resolved = await git(folder, ['ls-files', '--resolve-undo', '--full-name', '-z', ...place])
  if (resolved === '') return
  // Let Git find the files with markers, since reading the hundreds of files in a large merge would take too
  // long. `--text` includes lock files, which Git often treats as binary.
  const marked = ['--text', '-G^(<{7}|>{7})']
  const raw = ['diff', '--cached', '--raw', '--no-abbrev', '--no-renames', ...marked, '-z', ...place]
  const staged = [...(await git(folder, raw)).matchAll(/:\d+ \d+ (\w+) (\w+) M\0([^\0]+)\0/g)]
  const suspects = staged.flatMap(([, committed = '', id = '', path = '']) => {
    const marks = resolved.split('\0').filter((mark) => mark.endsWith(`\t${path}`))
    return marks.some((mark) => mark.includes(` ${committed} 2\t`)) ? { id, marks } : []
  })
  const stored = await readStoredMarkers(
    folder,
    suspects.flatMap(({ id, marks }) => [id, ...idsIn(marks.join('\n'))]),
  )
  const open = suspects.filter(({ id, marks }) =>
    hasMarkersOfConflict(stored.get(id) ?? [], marks.join('\n'), stored),
  )
  await bringBack(folder, open.flatMap(({ marks }) => marks.map((mark) => `${mark}\0`)).join(''))
}

/**
 * Returns a function that restores the current conflicts after they were marked as resolved.
 * It doesn't change the files.
 */
export async function rememberConflicts(folder: string): Promise<() => Promise<void>> {
  const place = await placeOfCommit(folder)
  const marks = await git(folder, ['ls-files', '--unmerged', '--full-name', '-z', ...place])
  return () => bringBack(folder, marks)
}

async function bringBack(folder: string, marks: string): Promise<void> {
  const settled = marks.replace(
    /(^|\0)\d+ (\w+) \d\t/g,
    (_mark, start: string, id: string) => `${start}0 ${'0'.repeat(id.length)}\t`,
  )
  if (marks !== '') await git(folder, ['update-index', '-z', '--index-info'], { input: settled + marks })
}

type Conflict = { path: string; isOpen: boolean }

const openAmong = (conflicts: readonly Conflict[]) =>
  conflicts.flatMap(({ path, isOpen }) => (isOpen ? path : []))

async function readConflicts(folder: string, place: readonly string[]): Promise<Conflict[]> {
  return (await readVersions(folder, place)).map(([path, present]) => {
    return { path, isOpen: !present.endsWith('23') || readMarkers(join(folder, path)) !== 'gone' }
  })
}

/**
 * Returns each path with the numbers of its existing versions: 1 is the common
 * ancestor, 2 and 3 are the two sides.
 */
async function readVersions(folder: string, place: readonly string[]): Promise<[string, string][]> {
  const versions = new Map<string, string>()
  for (const line of (await git(folder, ['ls-files', '--unmerged', '-z', ...place])).split('\0')) {
    const [, version, path] = /^\S+ \S+ (\d)\t(.+)$/s.exec(line) ?? []
    if (path !== undefined) versions.set(path, `${versions.get(path) ?? ''}${version}`)
  }
  return [...versions]
}

/**
 * Checks a file for conflict markers. Only text files can have them. In a conflict of binary files, Git
 * leaves one side's version in the folder, and users accept that by staging it.
 */
function readMarkers(path: string): 'open' | 'gone' | 'never there' {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found) return 'gone'
  const text = found.isFile() ? readProjectText(path) : '\0'
  if (text.includes('\0')) return 'never there'
  return markersIn(text).length > 0 ? 'open' : 'gone'
}

/** Files that are too large count as binary. */
function readProjectText(path: string): string {
  try {
    return readForeignTextSync(path)
  } catch (error) {
    if (isUnsafeFile(error)) return '\0'
    throw error
  }
}

const markersIn = (text: string): string[] => text.match(/^(?:<{7}|>{7})(?: .*)?$/gm) ?? []
