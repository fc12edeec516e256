import { lstat, readlink } from 'node:fs/promises'
import { readForeignFile } from '../files/readForeignFile.ts'
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { resolveProjectEntry } from '../files/projectPath.ts'
import { decodeLines } from '../files/textEncoding.ts'
import { addedFileDiff } from './addedFileDiff.ts'
import { HostError } from '../http/hostError.ts'
import { git, LITERAL, OUTPUT_TOO_LARGE, runGit } from './git.ts'
import { HERE } from './readChanges.ts'
import { stagedRenameSource } from './renames.ts'

type Place = { folder: string; location: ProjectLocation; signal?: AbortSignal | undefined }
type File = { filePath: string; staged: boolean }

/**
 * Options for diffs that viewers can parse, whatever prefixes, colours or programs
 * the user's settings ask for.
 */
const DIFF = [
  // Git's status lists submodules that only have new files, but its diffs leave them out by default.
  '-c',
  'diff.ignoreSubmodules=none',
  'diff',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--relative',
  '--find-renames',
] as const
/**
 * Compares files that have conflicts with our side of the merge, so that their diff includes the conflict
 * markers.
 */
const sideOf = (staged: boolean) => (staged ? '--cached' : '--ours')

export async function readDiff(
  { folder, location, signal }: Place,
  { filePath, staged }: File,
): Promise<string> {
  const oldPath = staged ? await stagedRenameSource(folder, filePath) : undefined
  const paths = oldPath === undefined ? [filePath] : [oldPath, filePath]
  const diff = await git(folder, [LITERAL, ...DIFF, sideOf(staged), '--', ...paths], { signal })
  const text = diff.replace(/^(\* Unmerged path .*\n)+/, '')
  if (text !== '' || staged || (await hasOurVersion(folder, filePath))) return text
  await resolveProjectEntry(location, filePath)
  return addedFileDiff(folder, filePath)
}

/**
 * Whether Git has a version of the file from our side. Otherwise the file is new, or in conflict because our
 * side has deleted it and the other side has changed it.
 */
async function hasOurVersion(folder: string, filePath: string): Promise<boolean> {
  const versions = await git(folder, [LITERAL, 'ls-files', '--stage', '-z', '--', filePath])
  return versions.split('\0').some((version) => /^\S+ \S+ [02]\t/.test(version))
}

type DiffsByPath = Record<string, string>

/** Reads all changes in the folder at once. */
export async function readDiffs(
  { folder, location, signal }: Place,
  untrackedPaths: readonly string[],
): Promise<{ staged: DiffsByPath; unstaged: DiffsByPath }> {
  const readAll = async (staged: boolean) =>
    splitDiffs(await git(folder, [...DIFF, sideOf(staged), '--raw', '-z', '--patch', ...HERE], { signal }))
  const [staged, unstaged, added] = await Promise.all([
    readAll(true),
    readAll(false),
    readAddedFiles({ folder, location }, untrackedPaths),
  ])
  for (const filePath of Object.keys(unstaged)) {
    if (unstaged[filePath] !== '') continue
    unstaged[filePath] = await readDiff({ folder, location, signal }, { filePath, staged: false })
  }
  const isShown = ([, diff]: [string, string]) => diff !== ''
  return {
    staged: Object.fromEntries(Object.entries(staged).filter(isShown)),
    unstaged: { ...unstaged, ...added },
  }
}

/**
 * Once this much has been read, further new files are listed without their text, like single files that are
 * too large.
 */
const MAX_ADDED_LENGTH = 16 * 1024 * 1024
const ADDED_AT_ONCE = 4

async function readAddedFiles({ folder, location }: Place, paths: readonly string[]): Promise<DiffsByPath> {
  const diffs = new Map(paths.map((path) => [path, '']))
  const waiting = diffs.keys()
  let room = MAX_ADDED_LENGTH
  const readNext = async () => {
    for (const path of waiting) {
      await resolveProjectEntry(location, path)
      const diff = await addedFileDiff(folder, path, room)
      room -= diff.length
      diffs.set(path, diff)
    }
  }
  await Promise.all(Array.from({ length: ADDED_AT_ONCE }, readNext))
  return Object.fromEntries(diffs)
}

/**
 * Splits Git's output into one diff per file. The list at its start (`--raw -z`) has the files in the same
 * order, and unlike the headers of the diffs, it never quotes their names.
 */
function splitDiffs(output: string): DiffsByPath {
  const listEnd = output.indexOf('\0\0')
  if (listEnd < 0) return {}
  const fields = output.slice(0, listEnd).split('\0')
  const [, ...patches] = `\n${output.slice(listEnd + 2)}`.replace(/\n$/, '').split('\ndiff --git ')
  const diffs: [path: string, diff: string][] = []
  let next = 0
  for (let index = 0; index < fields.length; index += 2) {
    const letter = fields[index]!.split(' ').at(-1)![0]
    // For renamed files, the old path comes first.
    if (letter === 'R') index += 1
    // This entry only says that the file has conflicts. Its diff, if any, follows as a separate entry.
    if (letter === 'U') {
      diffs.push([fields[index + 1]!, ''])
      continue
    }
    // Git prints a deletion and an addition for a file that was replaced by a link.
    const count = letter === 'T' ? 2 : 1
    const parts = patches.slice(next, next + count).map((patch) => `diff --git ${withoutMentions(patch)}\n`)
    next += count
    diffs.push([fields[index + 1]!, parts.join('')])
  }
  return Object.fromEntries(diffs)
}

const withoutMentions = (patch: string) => patch.replace(/(\n\* Unmerged path .*)+$/, '')

type FileContents = { oldContent?: string; newContent?: string }

/** Larger files would make the client's diff viewer hang. */
const MAX_CONTENT_BYTES = 5 * 1024 * 1024

/**
 * Returns the whole file on both sides of a change. A side is missing if the file doesn't exist there or is
 * binary. If one side is too large, both are missing: otherwise the file would look new or deleted.
 */
export async function readContents(place: Place, file: File): Promise<FileContents> {
  return readSides(place, file).catch((error: unknown) => {
    if (error instanceof HostError && error.code === OUTPUT_TOO_LARGE) return {}
    throw error
  })
}

async function readSides({ folder, location }: Place, { filePath, staged }: File): Promise<FileContents> {
  const oldPath = staged ? await stagedRenameSource(folder, filePath) : undefined
  const place = await resolveProjectEntry(location, filePath)
  const [oldContent, newContent] = await Promise.all(
    staged
      ? [readBlob(folder, `HEAD:./${oldPath ?? filePath}`), readBlob(folder, `:./${filePath}`)]
      : [
          readBlob(folder, `:./${filePath}`).then((text) => text ?? readBlob(folder, `:2:./${filePath}`)),
          readWorkingFile(place),
        ],
  )
  return { ...(oldContent !== undefined && { oldContent }), ...(newContent !== undefined && { newContent }) }
}

async function readBlob(folder: string, name: string): Promise<string | undefined> {
  const { exitCode, output } = await runGit(folder, ['cat-file', 'blob', name], {
    maxBytes: MAX_CONTENT_BYTES,
  })
  return exitCode === 0 ? asText(output) : undefined
}

async function readWorkingFile(place: string): Promise<string | undefined> {
  const found = await lstat(place).catch(() => undefined)
  if (found?.isSymbolicLink()) return readlink(place)
  if (!found?.isFile()) return undefined
  if (found.size > MAX_CONTENT_BYTES)
    throw new HostError(413, OUTPUT_TOO_LARGE, 'The file is too large to show.')
  return asText(await readForeignFile(place))
}

function asText(bytes: Buffer): string | undefined {
  return bytes.includes(0) ? undefined : decodeLines(bytes)
}
