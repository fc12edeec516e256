import type { DiffSide, PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { iterateDiffLines } from '../../../../contracts/helpers/iterateDiffLines.ts'
import type { OpenComment } from '../review/useOpenCommentStore.ts'
import type { PrDraftComment } from '../review/usePrDraftCommentStore.ts'

/** The line numbers that a diff shows on each side. */
export type DiffLineSets = Record<DiffSide, ReadonlySet<number>>

export type LineComments = { threads: PrReviewThread[]; drafts: PrDraftComment[]; open: OpenComment[] }
type SideComments = Record<string, { data: LineComments }>

/** Comments by line number, in the format of the diff view. */
export type PlacedComments = { oldFile: SideComments; newFile: SideComments }

export function diffLineSets(patch: string): DiffLineSets {
  const sets = { LEFT: new Set<number>(), RIGHT: new Set<number>() }
  for (const { oldNumber, newNumber } of iterateDiffLines(patch)) {
    if (oldNumber !== undefined) sets.LEFT.add(oldNumber)
    if (newNumber !== undefined) sets.RIGHT.add(newNumber)
  }
  return sets
}

/**
 * Assigns comments to the lines of a diff. Returns those without a line separately, so that they aren't lost.
 */
export function placeLineComments(
  lines: DiffLineSets,
  threads: readonly PrReviewThread[],
  drafts: readonly PrDraftComment[],
  /** New comments that are being written. */
  open: readonly OpenComment[],
  now: { headSha: string | undefined; fingerprint: string | undefined },
) {
  const placed: PlacedComments = { oldFile: {}, newFile: {} }
  const at = (side: DiffSide, line: number | undefined): LineComments | undefined => {
    if (line === undefined || !lines[side].has(line)) return undefined
    const file = side === 'LEFT' ? placed.oldFile : placed.newFile
    return (file[line] ??= { data: { threads: [], drafts: [], open: [] } }).data
  }
  return {
    placed,
    // The line number of an outdated thread refers to an older version of the file. Show the thread
    // separately, because that may be another line now.
    unplacedThreads: threads.filter(
      (thread) => thread.isOutdated || !at(thread.side, thread.line)?.threads.push(thread),
    ),
    unplacedDrafts: drafts.filter(
      (draft) => draft.headSha !== now.headSha || !at(draft.side, draft.line)?.drafts.push(draft),
    ),
    unplacedOpen: open.filter(
      (one) => one.fingerprint !== now.fingerprint || !at(one.side, one.line)?.open.push(one),
    ),
  }
}
