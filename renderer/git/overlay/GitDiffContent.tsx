/*
 * Shows a project's changes either as one scrolling list of diffs or as the diff of one selected
 * file. The files that pass the filter are joined with the diffs read so far into entries, and a
 * growing prefix of these is drawn, with one placeholder box standing in for the others. Selecting
 * a file lays its own view over the list, which turns invisible but keeps its sections and scroll
 * position. The find host is mounted for whichever of the two views is visible and gets that
 * view's scroll element and entries.
 */
import { useMemo, useState } from 'react'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { useRetryOnceReached } from '../../frame/util/useRetryOnceReached.ts'
import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { FileDiff } from '../diff/FileDiff.tsx'
import { useReviewDiff } from '../diff/useReviewDiff.ts'
import { GitDiffFindHost } from '../find/GitDiffFindHost.tsx'
import { useGitFindStore } from '../find/useGitFindStore.ts'
import { fileSignature } from '../list/fileSignature.ts'
import { loadGitFileDiff } from '../list/loadGitFileDiff.ts'
import type { Review } from '../reviewTarget.ts'
import {
  type DiffFilter,
  diffEntryOf,
  estimatedHeight,
  filesOfFilter,
  type GitDiffEntry,
  isReadBeforeMove,
} from './diffEntries.ts'
import { GitDiffFileSection, GitDiffPreview } from './GitDiffFileSection.tsx'
import { useDiffBatch } from './useDiffBatch.ts'
import { useDrawnCount } from './useDrawnCount.ts'

type Props = {
  review: Review
  status: GitStatusEntry
  selected: GitFileChange | undefined
  filter: DiffFilter
  layout: DiffLayout
  refreshKey: number
}

const SCROLLER = 'absolute inset-0 overflow-x-hidden overflow-y-auto -outline-offset-2'

/** All diffs in one list, or the selected file's diff. The list stays mounted behind the selected diff. */
export function GitDiffContent({ review, status, selected, filter, layout, refreshKey }: Props) {
  // The sorted order also decides which diff is read ahead: `files[0]` is the section at the top
  // of the list, so its separate read fills what the user sees first.
  const files = useMemo(() => filesOfFilter(status, filter), [status, filter])
  const { batch, error, isDue } = useDiffBatch(review.projectLocation, status, refreshKey, files[0])
  useRetryOnceReached(error !== undefined, review.onRefresh)
  // Held as state and not as a ref, because the sections need the element as the root of their
  // observers. The first render has no scroller and draws no sections. Setting it causes the
  // render that does.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const entries = useMemo(() => files.map((file) => diffEntryOf(file, batch)), [files, batch])
  const [end, setEnd] = useState<HTMLElement | null>(null)
  const isFinding = useGitFindStore((state) => state.isOpen)
  // Find receives only the drawn entries, so while it is open the count grows without scrolling
  // until all are drawn. With 100 entries the count goes 8, 66, 182, and `slice` stops at 100.
  const drawnCount = useDrawnCount(entries.length, end, isFinding)
  const drawn = useMemo(() => entries.slice(0, drawnCount), [entries, drawnCount])
  const rest = useMemo(() => entries.slice(drawnCount), [entries, drawnCount])
  // This covers the bodies only. The placeholder adds one toolbar height for each remaining file,
  // because every section also has a header. Without this, the scrollbar would jump whenever a
  // batch of sections replaces part of the placeholder.
  const restHeight = useMemo(() => rest.reduce((sum, entry) => sum + estimatedHeight(entry), 0), [rest])
  // A failed read also ends `isDue`, so the error has to be checked too. Otherwise a file without
  // a diff would count as read, and its section would show an empty diff instead of waiting for
  // the retry.
  const isAwaiting = isDue || error !== undefined
  // Built from the selected file itself and not looked up in `entries`, so a file that the current
  // filter leaves out can still be shown.
  const single = useMemo(() => selected && diffEntryOf(selected, batch), [selected, batch])

  return (
    <div data-quorvane-find-scope="git" className="flex h-full flex-col">
      {error !== undefined && (
        <div role="alert" className="flex items-center gap-2 border-b border-border px-3 py-2 text-sm">
          <span className="min-w-0 flex-1 text-danger">{translateErrorMessage(error)}</span>
          <Button size="sm" variant="secondary" isPending={isDue} onPress={review.onRefresh}>
            {t('Try again')}
          </Button>
        </div>
      )}
      <div className="relative min-h-0 flex-1">
        <div
          ref={setScroller}
          role="region"
          aria-label={t('All diffs')}
          tabIndex={0}
          className={`${SCROLLER} ${single ? 'invisible' : ''}`}
        >
          {entries.length === 0 && <EmptyState title={t('No changes to show.')} />}
          {scroller &&
            drawn.map((entry, index) => (
              <GitDiffFileSection
                key={entry.key}
                target={review}
                entry={entry}
                layout={layout}
                scroller={scroller}
                isFirst={index === 0}
                isAwaited={isAwaiting ? entry.rawDiff === undefined : isReadBeforeMove(entry.file, batch)}
              />
            ))}
          {rest.length > 0 && (
            <div
              ref={setEnd}
              style={{ height: `calc(var(--toolbar-height) * ${rest.length} + ${restHeight}px)` }}
            />
          )}
        </div>
        {single ? (
          <GitDiffSingleFile
            key={single.key}
            review={review}
            entry={single}
            layout={layout}
            refreshKey={refreshKey}
          />
        ) : (
          scroller && <GitDiffFindHost key={filter} container={scroller} entries={drawn} layout={layout} />
        )}
      </div>
    </div>
  )
}

type SingleProps = Pick<Props, 'review' | 'layout' | 'refreshKey'> & { entry: GitDiffEntry }

/**
 * Reads the diff of its file itself. The text from the batch serves only as a preview, so this
 * view doesn't depend on the batch having arrived. The parent gives it the entry's key, so
 * selecting another file mounts it anew with a fresh scroller.
 */
function GitDiffSingleFile({ review, entry, layout, refreshKey }: SingleProps) {
  const { file } = entry
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  // Memoized so that the find host gets the same array until the entry changes.
  const entries = useMemo(() => [entry], [entry])
  // The signature contains `refreshKey`, so it changes on a refresh even if the file's own
  // signature stays the same.
  const diff = useReviewDiff({
    filePath: file.path,
    signature: `${refreshKey}|${fileSignature(file)}`,
    isWanted: true,
    load: () =>
      loadGitFileDiff({ projectLocation: review.projectLocation, filePath: file.path, staged: file.staged }),
  })
  return (
    <>
      <div
        ref={setScroller}
        role="region"
        aria-label={file.path}
        tabIndex={0}
        className={`${SCROLLER} bg-content`}
      >
        <div data-diff-key={entry.key} className="isolate">
          <FileDiff
            showsAnySize
            target={review}
            file={file}
            diff={diff}
            layout={layout}
            preview={<GitDiffPreview entry={entry} />}
          />
        </div>
      </div>
      {scroller && <GitDiffFindHost container={scroller} entries={entries} layout={layout} />}
    </>
  )
}
