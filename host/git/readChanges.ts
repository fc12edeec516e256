import type { GitFileChange } from '../../renderer/contracts/records/git/gitStatus.ts'
import { git, LITERAL } from './git.ts'

/** The mode of a submodule, or of any other repository that is linked in this one. */
export const LINK = '160000'

export type Changes = { files: GitFileChange[]; conflicts: GitFileChange[] }

type Options = {
  /** What is staged, or what is not. */
  staged: boolean
  /** The files that are known to have changed, if they are: git need not look at all others then. */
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

/** With `--relative` alone, git crashes over a conflict elsewhere in the repository. */
export const HERE = ['--', '.'] as const

/** All of the repository but this folder: its user sees nothing of that here, and may be at work there. */
export const OUTSIDE = [':/', ':(exclude).'] as const

/** The changed files below a folder, by their paths in it, and their lines. Files that git doesn't follow are not among them. */
export async function readChanges(folder: string, { staged, among, signal }: Options): Promise<Changes> {
  // Conflicting files are compared with our side.
  const args = [...DIFF, staged ? '--cached' : '--ours']
  const paths = (among ?? []).flatMap(({ path, oldPath }) => (oldPath === undefined ? path : [path, oldPath]))
  const canName = paths.length > 0 && paths.join(' ').length < MAX_NAMED_CHARACTERS
  const command = canName ? [LITERAL, ...ONLY_NAMED, ...args, '--', ...paths] : [...args, ...HERE]
  const found = parseChanges(await git(folder, command, { signal }), staged)
  if (canName || !among) return found
  // Git then also tells of others, such as submodules that have nothing for a commit.
  const wanted = new Set(paths)
  return { ...found, files: found.files.filter(({ path }) => wanted.has(path)) }
}

/** Git would go through the whole index once more, with several threads, to prepare for a few files. */
const ONLY_NAMED = ['-c', 'core.preloadIndex=false'] as const

/** Windows takes no more than 32,767 in a command. */
const MAX_NAMED_CHARACTERS = 16_000

/** Reads the output of `git diff --raw --numstat -z`: first the list of changes, then the lines of each file. */
function parseChanges(output: string, staged: boolean): Changes {
  const files = new Map<string, GitFileChange>()
  const conflicts = new Map<string, GitFileChange>()
  const records = output.split('\0')
  for (let index = 0; index < records.length; index += 1) {
    const record = records[index]!
    if (record.startsWith(':')) {
      const letter = record.slice(record.lastIndexOf(' ') + 1)[0]!
      // Renamed files have their old path first.
      const oldPath = letter === 'R' ? records[(index += 1)] : undefined
      const path = records[(index += 1)]!
      // A file that became a link, or the other way round, counts as modified.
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
      // A conflict is listed once more with what differs from our side.
      else if (!conflicts.has(path)) files.set(path, change)
      continue
    }
    const [, insertions, deletions, ownPath] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(record) ?? []
    if (ownPath === undefined) continue
    // A rename leaves the path empty and puts the old and the new one behind it.
    const path = ownPath === '' ? records[(index += 2)]! : ownPath
    const change = conflicts.get(path) ?? files.get(path)
    if (!change) continue
    // Binary files have hyphens in place of numbers.
    change.insertions += Number(insertions) || 0
    change.deletions += Number(deletions) || 0
  }
  return { files: [...files.values()], conflicts: [...conflicts.values()] }
}
