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

/** What git keeps while a command waits for the user. A rebase comes first, since its steps look like the others. */
const SIGNS = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply/applying', 'am'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const

export type UnfinishedCommand = (typeof SIGNS)[number][1]

/** The command that somebody has begun in a checkout and neither finished nor given up. */
export async function unfinishedCommand(folder: string): Promise<UnfinishedCommand | undefined> {
  const { gitDir } = await requireRepository(folder)
  return SIGNS.find(([name]) => existsSync(join(gitDir, name)))?.[1] ?? readSequencer(gitDir)
}

/** While several commits are picked or reverted. */
function readSequencer(gitDir: string): 'cherry-pick' | 'revert' | undefined {
  const steps = join(gitDir, 'sequencer/todo')
  if (!existsSync(steps)) return undefined
  return readForeignTextSync(steps).startsWith('revert') ? 'revert' : 'cherry-pick'
}

/** Whether a sequence of picks waits only to go on, since somebody has committed its last step in a terminal. */
export async function isBetweenSteps(folder: string): Promise<boolean> {
  const { gitDir } = await requireRepository(folder)
  return !SIGNS.some(([name]) => existsSync(join(gitDir, name))) && readSequencer(gitDir) !== undefined
}

/** For the next commit, as git would put it into an editor. */
export function unfinishedMessage({ gitDir }: Repository): string | undefined {
  const files = ['MERGE_MSG', 'rebase-merge/message', 'rebase-apply/final-commit']
  const file = files.map((name) => join(gitDir, name)).find(existsSync)
  // Git appends the list of conflicts as comments, which belong to an editor. But "#12" at the start names an issue.
  const message = file && readForeignTextSync(file).replace(/^#(?:[ \t].*)?(?:\n|$)/gm, '')
  return message?.trim() || undefined
}

/** Several commits are on their way, and a commit made by hand is only one step of that. */
async function unfinishedSequence(folder: string): Promise<string | undefined> {
  const command = await unfinishedCommand(folder)
  if (command === 'rebase' || command === 'am') return command
  return readSequencer((await requireRepository(folder)).gitDir)
}

/** Whether the folder is still at the commit where the patch that waits did not fit. */
async function isPatchPending(folder: string): Promise<boolean> {
  const { gitDir } = await requireRepository(folder)
  const file = join(gitDir, 'rebase-apply/abort-safety')
  if (!existsSync(file)) return false
  return readForeignTextSync(file).trim() === (await git(folder, ['rev-parse', 'HEAD'])).trim()
}

/** After a step was committed. Until the last one, a rebase leaves its branch where it was. */
export async function goOnWithSequence(folder: string): Promise<void> {
  const command = await unfinishedSequence(folder)
  if (command === undefined) return
  // Git would ask for conflicts to be resolved, though there are none.
  if (command === 'rebase' && !(await gitSucceeds(folder, ['diff', '--quiet', '--ignore-submodules']))) {
    throw new HostError(
      409,
      'sequence_stopped',
      'This step of the rebase is committed. It goes on once the other changes are committed, too.',
    )
  }
  const { gitDir } = await requireRepository(folder)
  const isOfPatches = existsSync(join(gitDir, 'rebase-apply'))
  if (command === 'am' && (await isPatchPending(folder))) {
    const resolved = await git(folder, ['ls-files', '--resolve-undo', '--', ':/'])
    // A patch whose conflicts were resolved may need nothing any more. Any other would be left out without a word.
    if (resolved === '') throw new HostError(409, 'patch_pending', PATCH_PENDING)
  }
  // Git makes the commits of patches itself, and one that is there already is a step to skip.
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
      `This step of the ${command} is committed, and the next one waits for you. Resolve its conflicts, then commit again.`,
    )
  }
  throw new GitFailure(args, result)
}

const PATCH_PENDING =
  "This patch doesn't fit here, and nothing was changed for it. Make its changes in the files, then commit. To leave it out, run git am --skip in a terminal."
const NEXT_PATCH =
  "This patch is committed, and the next one doesn't fit here. Make its changes in the files, then commit again."

/**
 * Git gives up between carrying a step out and committing it when another program, such as an agent's `git status`, holds the
 * index just then. It has kept no message for the step, and would not go on without one.
 */
async function finishStep(folder: string): Promise<boolean> {
  const steps = join((await requireRepository(folder)).gitDir, 'rebase-merge')
  if (!existsSync(join(steps, 'done')) || existsSync(join(steps, 'message'))) return false
  const [, commit] = /(?:^|\n)pick (\w+).*\n$/.exec(readForeignTextSync(join(steps, 'done'))) ?? []
  if (!commit || (await gitSucceeds(folder, ['diff', '--cached', '--quiet']))) return false
  await git(folder, ['commit', '--quiet', '--no-verify', `--reuse-message=${commit}`])
  return true
}

/** For the commit of a rebase's step that had conflicts: git would name whoever resolved them as the author of all of it. */
export async function authorOfStep(folder: string): Promise<Record<string, string>> {
  const { gitDir } = await requireRepository(folder)
  const isThere = (name: string) => existsSync(join(gitDir, name))
  if (isThere('rebase-apply/author-script'))
    return (await isPatchPending(folder)) ? readAuthorScript(join(gitDir, 'rebase-apply/author-script')) : {}
  // Git forgets the message with the step's commit, and what is committed before the next step is the user's own. A merge
  // that was put between the steps has no author yet, and a step that is only to be edited has its commit already.
  if (!isThere('MERGE_MSG') || !isThere('rebase-merge/stopped-sha') || isThere('rebase-merge/amend'))
    return {}
  const args = ['log', '-1', '--no-show-signature', '--format=%an%x00%ae%x00%aI%x00', 'REBASE_HEAD']
  const [name = '', email = '', date = ''] = (await git(folder, args)).split('\0')
  // Imported commits may lack a name, and git makes none without.
  const author = name || email
  return author ? { GIT_AUTHOR_NAME: author, GIT_AUTHOR_EMAIL: email, GIT_AUTHOR_DATE: date } : {}
}

/** Git keeps the author of a patch as lines of a shell script. */
function readAuthorScript(file: string): Record<string, string> {
  const lines = readForeignTextSync(file).matchAll(/^(GIT_AUTHOR_(?:NAME|EMAIL|DATE))='(.*)'$/gm)
  return Object.fromEntries(
    Array.from(lines, ([, name = '', value = '']) => [name, value.replace(/'\\(.)'/g, '$1')]),
  )
}

/** For the commit of a cherry-pick: git names the author of the picked one, whatever else it is told, and refuses an empty name. */
export async function authorOfPick(folder: string): Promise<string[]> {
  if ((await unfinishedCommand(folder)) !== 'cherry-pick' || (await isBetweenSteps(folder))) return []
  const args = ['log', '-1', '--no-show-signature', '--format=%an%x00%ae%x00', 'CHERRY_PICK_HEAD']
  const [name, email] = (await git(folder, args)).split('\0')
  if (name) return []
  return [email ? `--author=${email} <${email}>` : '--reset-author']
}

/** Of the whole checkout, of which a project may be a part: what lies beside it is named `../other/file`. */
export const listConflicts = async (folder: string): Promise<string[]> =>
  (await readVersions(folder, EVERYWHERE)).map(([path]) => path)

const EVERYWHERE = ['--', ':/'] as const

/** A merge is committed as a whole. Any other commit takes only what lies in the folder. */
const placeOfCommit = async (folder: string) => ((await unfinishedCommand(folder)) ? EVERYWHERE : HERE)

/** Clients show the conflicts of their project alone, so nobody would find the others. */
export async function describeConflictsOutside(
  folder: string,
  list: (folder: string) => Promise<string[]> = listConflicts,
): Promise<string | undefined> {
  const outside = (await list(folder)).filter((path) => path.startsWith('../'))
  if (outside.length === 0) return undefined
  return `Some conflicts lie outside this project: ${listSome(outside)}. Resolve them there to finish.`
}

/** Those that nobody has resolved yet. What an editor or an agent resolved may still count as a conflict to git. */
export async function listOpenConflicts(folder: string): Promise<string[]> {
  return openAmong(await readConflicts(folder, HERE))
}

/** Those that the next commit waits for, though a status doesn't list them. */
export const describeOpenConflictsOutside = (folder: string): Promise<string | undefined> =>
  describeConflictsOutside(folder, async () => openAmong(await readConflicts(folder, EVERYWHERE)))

/** Staging a file calls its conflict resolved. What shows no markers can only be resolved so. */
export async function refuseMarkers(folder: string, path: string): Promise<void> {
  const unmerged = await git(folder, [LITERAL, 'ls-files', '--unmerged', '--', path])
  const file = join(folder, path)
  if (unmerged === '' || readMarkers(file) !== 'open') return
  const stored = await readStoredMarkers(folder, idsIn(unmerged))
  if (hasMarkersOfConflict(markersIn(readProjectText(file)), unmerged, stored))
    throw new HostError(409, 'open_conflicts', openConflicts([path]))
}

/**
 * A text about git has such lines of its own, perhaps new ones from both sides, and whoever stages it wants them. Those of a
 * conflict come on top.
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

/** By the id under which git keeps a text. */
type StoredMarkers = Map<string, string[]>

const idsIn = (marks: string) => [...marks.matchAll(/^\d+ (\w+) \d\t/gm)].map(([, id]) => id!)

/** Of all texts at once: a git for each would take a minute after a large merge. */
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
      // What is missing has none.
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

/** A rebase or stashed changes bring conflicts as well as a merge. */
const OPEN_CONFLICTS = 'Some files still have conflicts. Resolve them, then commit.'

const openConflicts = (paths: readonly string[]) =>
  `${OPEN_CONFLICTS}${ERROR_DETAILS_SEPARATOR}${paths.join('\n')}`

/** For what would be done in vain, as the commit after it can't be made. */
export async function refuseOpenConflicts(folder: string): Promise<void> {
  await reopenConflicts(folder)
  const open = openAmong(await readConflicts(folder, await placeOfCommit(folder)))
  if (open.length > 0) throw new HostError(409, 'open_conflicts', openConflicts(open))
}

/** Stages what was resolved, so that it can be committed. Does nothing but say so while any conflict is open. */
export async function settleConflicts(folder: string): Promise<string | undefined> {
  await reopenConflicts(folder)
  const conflicts = await readConflicts(folder, await placeOfCommit(folder))
  const open = openAmong(conflicts)
  if (open.length > 0) return openConflicts(open)
  const paths = conflicts.map(({ path }) => path)
  if (paths.length > 0) await stage(folder, [LITERAL, 'add', '--all', '--', ...paths])
  return undefined
}

/**
 * An agent that overlooked a conflict, or `git add .` in a terminal, has called it resolved all the same. Git keeps what the two
 * sides were, for good: what was committed since is nobody's conflict any more.
 */
async function reopenConflicts(folder: string): Promise<void> {
  const place = await placeOfCommit(folder)
  const resolved = await git(folder, ['ls-files', '--resolve-undo', '--full-name', '-z', ...place])
  if (resolved === '') return
  // A large merge has hundreds of them, and each would have to be read. Lock files often are no text to git.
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

/** Answers what brings conflicts back that are settled by then, with the files as they are. */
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

/** With each path the numbers of the versions that there are: 1 is from before, 2 and 3 are the two sides. */
async function readVersions(folder: string, place: readonly string[]): Promise<[string, string][]> {
  const versions = new Map<string, string>()
  for (const line of (await git(folder, ['ls-files', '--unmerged', '-z', ...place])).split('\0')) {
    const [, version, path] = /^\S+ \S+ (\d)\t(.+)$/s.exec(line) ?? []
    if (path !== undefined) versions.set(path, `${versions.get(path) ?? ''}${version}`)
  }
  return [...versions]
}

/** Only texts have them. Git leaves anything else as one side has it, and whoever wants that stages the file. */
function readMarkers(path: string): 'open' | 'gone' | 'never there' {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found) return 'gone'
  const text = found.isFile() ? readProjectText(path) : '\0'
  if (text.includes('\0')) return 'never there'
  return markersIn(text).length > 0 ? 'open' : 'gone'
}

/** What is too large to be read counts as binary. */
function readProjectText(path: string): string {
  try {
    return readForeignTextSync(path)
  } catch (error) {
    if (isUnsafeFile(error)) return '\0'
    throw error
  }
}

const markersIn = (text: string): string[] => text.match(/^(?:<{7}|>{7})(?: .*)?$/gm) ?? []
