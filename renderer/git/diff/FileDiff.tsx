/*
 * Chooses what stands in the place of one file's diff: a size notice, an error with a retry
 * button, a loader, the commentable lines, or a sentence that explains why there are no lines. The
 * size check comes first and hides everything else. After it, the error and the diff are
 * independent of each other, so a failed reload can show its message above a diff that is already
 * there. The loader appears only when there is neither.
 */
import type { ReactNode } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { useRetryOnceReached } from '../../frame/util/useRetryOnceReached.ts'
import type { ReviewDiff } from './buildReviewDiff.ts'
import { CommentableDiffView, type CommentableDiffViewProps } from './CommentableDiffView.tsx'
import { changedLines, isTooLarge } from './diffLimits.ts'
import type { ReviewDiffState } from './useReviewDiff.ts'

type Props = Omit<CommentableDiffViewProps, 'diffFile' | 'file'> & {
  /**
   * Wider than the `file` of the comment view, because the size check and the notices need the
   * whole change, such as its status and old path.
   */
  file: GitFileChange
  diff: ReviewDiffState
  /** Shows the diff however large it is, because the user has selected this very file. */
  showsAnySize?: boolean
  /** Shown above the loader until the diff is ready. */
  preview?: ReactNode
}

/** One file's diff, or a notice that explains why there is none. */
export function FileDiff({ file, diff, showsAnySize, preview, ...view }: Props) {
  const { shown, error, retry } = diff
  // Must stay above the early return below, because React needs the same hooks on every render,
  // and a file can become too large or stop being so while it is mounted.
  useRetryOnceReached(error !== undefined, retry)
  // Goes by the file's change record and not by the diff, so the notice appears even if a diff is
  // already loaded.
  if (isTooLarge(file) && !showsAnySize) {
    const count = changedLines(file)
    return <Notice>{t('This diff is too large to show: {count, number} changed lines.', { count })}</Notice>
  }
  return (
    <>
      {error !== undefined && (
        <div role="alert" className="flex items-center gap-2 px-3 py-2 text-xs">
          <span className="min-w-0 flex-1 text-danger">{translateErrorMessage(error)}</span>
          <Button size="sm" variant="secondary" onPress={retry}>
            {t('Try again')}
          </Button>
        </div>
      )}
      {!shown && error === undefined && (
        <div role="status" aria-label={t('Loading the diff')} className="appears-late text-muted">
          {preview}
          <div className="grid h-10 place-items-center">
            <PixelLoader size="sm" />
          </div>
        </div>
      )}
      {shown?.kind === 'lines' ? (
        <FallbackBoundary resetKey={shown} fallback={<Notice>{whyNoLines('unreadable', file)}</Notice>}>
          <CommentableDiffView {...view} file={file} diffFile={shown.model} />
        </FallbackBoundary>
      ) : (
        shown && <Notice>{whyNoLines(shown.kind, file)}</Notice>
      )}
    </>
  )
}

/**
 * Breaks anywhere, because a notice may contain a long path without spaces.
 */
const Notice = ({ children }: { children: string }) => (
  <p className="px-3 py-3 text-xs wrap-anywhere text-muted">{children}</p>
)

/**
 * Also supplies the text for a diff that has lines but throws while rendering: the boundary above
 * passes 'unreadable' itself. There is no default case, so the compiler can report a new kind that
 * has no text here.
 */
function whyNoLines(kind: Exclude<ReviewDiff['kind'], 'lines'>, { oldPath, status }: GitFileChange): string {
  switch (kind) {
    case 'none':
      // With this status, an empty diff still leaves the user something to do, so it gets its own
      // text.
      return status === 'U'
        ? t('This file matches your branch. Stage it to keep it that way.')
        : t('No changes to show.')
    case 'binary':
      return t('This file is binary or too large to compare.')
    case 'tooLong':
      return t('The lines of this diff are too long to show.')
    case 'unreadable':
      return t("This diff can't be displayed.")
    case 'onlyLineEnds':
      return t('Only the line endings of this file changed.')
    case 'onlyHeader':
      // The old path is checked before the status. A renamed file whose status isn't 'M' would
      // otherwise be described as empty.
      if (oldPath) return t('Renamed from {oldPath}, with the same contents.', { oldPath })
      return status === 'M' ? t('Only the permissions of this file changed.') : t('This file is empty.')
  }
}
