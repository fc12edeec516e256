import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { changedLines, isTooLarge, MAX_DIFF_LENGTH } from '../diff/diffLimits.ts'
import { compareGitFileChanges } from '../list/compareGitFileChanges.ts'
import { fileSignature } from '../list/fileSignature.ts'

/**
 * Dispatched on a file's section to expand it and render its diff, even if it is far from the visible area.
 */
export const REVEAL_DIFF_EVENT = 'quorvane-reveal-diff'

export type DiffFilter = 'changes' | 'staged'
export type DiffBatch = ProcedureResult<'getGitDiffBatch'>

/** One file in the list of diffs. `rawDiff` is undefined until it is read. */
export type GitDiffEntry = { key: string; file: GitFileChange; rawDiff: string | undefined }

export const gitDiffEntryKey = ({ staged, path }: Pick<GitFileChange, 'staged' | 'path'>): string =>
  `${staged ? 's' : 'u'}:${path}`

export function filesOfFilter(status: GitStatusEntry, filter: DiffFilter): GitFileChange[] {
  if (filter === 'staged') return status.staged.toSorted(compareGitFileChanges)
  return [status.conflictFiles ?? [], status.unstaged].flatMap((files) =>
    files.toSorted(compareGitFileChanges),
  )
}

/**
 * Returns whether to show the staged or the unstaged files. This is the user's choice, unless only the other
 * list has files.
 */
export function effectiveFilter(status: GitStatusEntry, chosen: DiffFilter): DiffFilter {
  const counts = {
    staged: status.staged.length,
    changes: status.unstaged.length + (status.conflictFiles?.length ?? 0),
  }
  const other = chosen === 'staged' ? 'changes' : 'staged'
  return counts[chosen] === 0 && counts[other] > 0 ? other : chosen
}

export function diffEntryOf(file: GitFileChange, batch: DiffBatch | undefined): GitDiffEntry {
  return { key: gitDiffEntryKey(file), file, rawDiff: readDiff(file, file.staged, batch) }
}

/**
 * Whether these diffs were read before the file was staged or unstaged. The list shows the file in its new
 * section at once, but the diffs still contain it in the old section, or not at all if the file is new.
 */
export const isReadBeforeMove = (file: GitFileChange, batch: DiffBatch | undefined): boolean =>
  readDiff(file, file.staged, batch) === undefined &&
  (file.status === 'A' || readDiff(file, !file.staged, batch) !== undefined)

function readDiff(file: GitFileChange, staged: boolean, batch: DiffBatch | undefined): string | undefined {
  const diffs = batch?.[staged ? 'staged' : 'unstaged'] ?? {}
  const path = [file.path, file.path.replaceAll('\\', '/')].find((name) => Object.hasOwn(diffs, name))
  return path === undefined ? undefined : diffs[path]
}

/** Returns a text that only changes if any of the diffs may have changed. */
export function gitStatusSignature({ branch, staged, unstaged, conflictFiles = [] }: GitStatusEntry): string {
  return [branch, ...[...staged, ...unstaged, ...conflictFiles].map(fileSignature)].join('\n')
}

export const isEntryTooLarge = ({ file, rawDiff = '' }: GitDiffEntry): boolean =>
  isTooLarge(file) || rawDiff.length > MAX_DIFF_LENGTH

/** The diff of a new file always has one column, because there is no old version to show beside it. */
export const layoutOfEntry = ({ file }: GitDiffEntry, chosen: DiffLayout): DiffLayout =>
  file.status === '?' || file.status === 'A' ? 'unified' : chosen

const LINE_HEIGHT = 20
const MIN_HEIGHT = 64
/** How many unchanged lines a diff usually shows around a change. */
const CONTEXT_LINES = 6

/**
 * Estimates the height of a diff. If the estimate is too low, too many files count as visible, and their
 * diffs are built before the first one appears.
 */
export function estimatedHeight({ file, rawDiff }: GitDiffEntry): number {
  const lines = rawDiff
    ? rawDiff.slice(rawDiff.indexOf('\n@@')).split('\n').length - 2
    : changedLines(file) + CONTEXT_LINES
  return Math.max(MIN_HEIGHT, LINE_HEIGHT * lines)
}

/** The beginning of the first hunk, shown while the diff is being built. */
export function diffPreviewLines(diff = ''): string {
  const start = diff.search(/^@@/m)
  return start < 0
    ? ''
    : diff
        .slice(start, start + 2400)
        .split('\n', 12)
        .join('\n')
}
