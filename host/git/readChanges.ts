import type { GitFileChange } from '../../renderer/contracts/records/git/gitStatus.ts'
import { git, LITERAL } from './git.ts'

/** The mode of submodules and other linked repositories. */
export const LINK = '160000'

export type Changes = { files: GitFileChange[]; conflicts: GitFileChange[] }

type Options = {
  /** True to read staged changes, false to read unstaged ones. */
  staged: boolean
  /** The files known to have changed. Git then doesn't check any others. */
  among?: readonly GitFileChange[]
  signal?: AbortSignal | undefined
}

const DIFF = [
  'diff',
  '--raw',
  '--numstat',
  '--no-abbrev',
  '--relative',
  '--find-renames',
  '--no-ext-diff',
  '--no-textconv',
  '-z',
] as const

/**
 * Limits a command to the current folder. `--relative` does this as well, but without these arguments, Git
 * crashes if there are conflicts elsewhere in the repository.
 */
export const HERE = ['--', '.'] as const

/**
 * The whole repository except this folder. The project's commits leave out changes there: its users don't see
 * them, and someone may be working on them.
 */
export const OUTSIDE = [':/', ':(exclude).'] as const

/**
 * Returns the changed files below a folder, with relative paths and line counts.
 * Doesn't include untracked files.
 */
export async function readChanges(folder: string, { staged, among, signal }: Options): Promise<Changes> {
  // For files with conflicts, `--ours` shows the differences from our side.
  const args = [...DIFF, staged ? '--cached' : '--ours']
  const paths = (among ?? []).flatMap(({ path, oldPath }) => (oldPath === undefined ? path : [path, oldPath]))
  const canName = paths.length > 0 && paths.join(' ').length < MAX_NAMED_CHARACTERS
  const command = canName ? [LITERAL, ...ONLY_NAMED, ...args, '--', ...paths] : [...args, ...HERE]
  const found = parseChanges(await git(folder, command, { signal }), staged)
  if (canName || !among) return found
  // If there were too many paths for a command line, the command above has listed the changes of all files.
  // Leave out those that the caller didn't ask for, such as submodules without anything to commit.
  const wanted = new Set(paths)
  return { ...found, files: found.files.filter(({ path }) => wanted.has(path)) }
}

/**
 * Keeps Git from first checking the whole index with several threads, which isn't worth it for a few files.
 */
const ONLY_NAMED = ['-c', 'core.preloadIndex=false'] as const

/** Windows limits a command to 32,767 characters. */
const MAX_NAMED_CHARACTERS = 16_000

/**
 * Parses the output of `git diff --raw --numstat -z`: first the list of changes, then
 * the line counts of each file.
 */
function parseChanges(output: string, staged: boolean): Changes {
  const files = new Map<string, GitFileChange>()
  const conflicts = new Map<string, GitFileChange>()
  const records = output.split('\0')
  for (let index = 0; index < records.length; index += 1) {
    const record = records[index]!
    if (record.startsWith(':')) {
      const letter = record.slice(record.lastIndexOf(' ') + 1)[0]!
      // For renamed files, the old path comes first.
      const oldPath = letter === 'R' ? records[(index += 1)] : undefined
      const path = records[(index += 1)]!
      // A file that was replaced by a link, or the reverse, counts as modified.
      const status = letter === 'T' ? 'M' : letter
      const [, mode, oldBlob, newBlob] = record.split(' ')
      const change = {
        path,
        ...(oldPath !== undefined && { oldPath }),
        status,
        staged,
        insertions: 0,
        deletions: 0,
        revision: staged ? `${oldBlob}:${newBlob}` : oldBlob,
        ...(mode === LINK && { isRepository: true }),
      }
      if (letter === 'U') conflicts.set(path, change)
      // Git lists files with conflicts a second time, with their differences from our side. Skip this second
      // entry.
      else if (!conflicts.has(path)) files.set(path, change)
      continue
    }
    const [, insertions, deletions, ownPath] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(record) ?? []
    if (ownPath === undefined) continue
    // For renamed files, the path is empty, and the old and new path follow.
    const path = ownPath === '' ? records[(index += 2)]! : ownPath
    const change = conflicts.get(path) ?? files.get(path)
    if (!change) continue
    // Binary files have hyphens instead of numbers.
    change.insertions += Number(insertions) || 0
    change.deletions += Number(deletions) || 0
  }
  return { files: [...files.values()], conflicts: [...conflicts.values()] }
}
