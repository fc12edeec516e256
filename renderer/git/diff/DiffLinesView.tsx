import {
  type DiffFile,
  DiffModeEnum,
  DiffView,
  type DiffViewProps,
  setEnableFastDiffTemplate,
  SplitSide,
} from '@git-diff-view/react'
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import { handleCommentKey, handleCommentTap, letKeysReachDiff } from './commentKeys.ts'
import { useDiffTheme } from './diffBuildClient.ts'
import { wordDiffView } from './wordDiffView.ts'
import './diffView.css'

setEnableFastDiffTemplate(true)

export type DiffLayout = 'split' | 'unified'

/**
 * The line that a new comment belongs to. The comment's box must call `onEditingChange` when it is mounted
 * and unmounted, because the diff must not be replaced in between.
 */
export type NewCommentPlace = {
  lineNumber: number
  side: 'old' | 'new'
  lineText: string | undefined
  onClose: () => void
  onEditingChange: (isEditing: boolean) => void
}

type LineExtras<Comments> = DiffViewProps<Comments>['extendData']

export type DiffLinesViewProps<Comments = never> = {
  diffFile: DiffFile
  layout: DiffLayout
  wrapLines?: boolean
  onEditingChange?: ((isEditing: boolean) => void) | undefined
  /**
   * Renders the box of a new comment. Without this function, the user can't comment on lines. Pass the same
   * function on every render, because a new one makes the whole diff render again.
   */
  renderNewComment?: ((place: NewCommentPlace) => ReactNode) | undefined
  /** The comments by line. A function gets the diff that is shown, which may be older than `diffFile`. */
  comments?: LineExtras<Comments> | ((shown: DiffFile) => LineExtras<Comments>)
  renderAbove?: (shown: DiffFile) => ReactNode
  renderComments?: (comments: Comments, onEditingChange: (isEditing: boolean) => void) => ReactNode
}

/**
 * How much of a line's text is stored with a comment, to find the line again. Lines of bundled files can be
 * huge.
 */
const MAX_LINE_TEXT = 300

export function readLineText(
  diffFile: DiffFile,
  { lineNumber, side }: Pick<NewCommentPlace, 'lineNumber' | 'side'>,
): string | undefined {
  const line = side === 'old' ? diffFile.getOldPlainLine(lineNumber) : diffFile.getNewPlainLine(lineNumber)
  return (line as typeof line | undefined)?.value.trim().slice(0, MAX_LINE_TEXT) || undefined
}

/** The lines of one file's diff, which may take comments and show them. */
export function DiffLinesView<Comments>({
  diffFile,
  layout,
  wrapLines = false,
  onEditingChange,
  renderNewComment,
  comments,
  renderAbove,
  renderComments,
}: DiffLinesViewProps<Comments>) {
  // Keep the old diff while a comment box is open: a newer one would replace the box, and the user would lose
  // the focus while typing.
  const [openBoxes, setOpenBoxes] = useState(0)
  const isEditing = openBoxes > 0
  const [shown, setShown] = useState(diffFile)
  if (!isEditing && shown !== diffFile) setShown(diffFile)
  const placed = useMemo(
    () => (typeof comments === 'function' ? comments(shown) : comments),
    [comments, shown],
  )

  const handleEditingChange = useCallback(
    (isOpen: boolean) => setOpenBoxes((count) => count + (isOpen ? 1 : -1)),
    [],
  )
  useEffect(() => {
    if (!isEditing) return undefined
    onEditingChange?.(true)
    return () => onEditingChange?.(false)
  }, [isEditing, onEditingChange])
  const renderWidgetLine = useCallback(
    ({ lineNumber, side, onClose }: { lineNumber: number; side: SplitSide; onClose: () => void }) => {
      const line = { lineNumber, side: side === SplitSide.old ? 'old' : 'new' } as const
      return renderNewComment?.({
        ...line,
        lineText: readLineText(shown, line),
        onClose,
        onEditingChange: handleEditingChange,
      })
    },
    [renderNewComment, shown, handleEditingChange],
  )
  const renderExtendLine = useCallback(
    // In the split layout, the view also calls this for a side without comments.
    ({ data }: { data: Comments | undefined }) => data && renderComments?.(data, handleEditingChange),
    [renderComments, handleEditingChange],
  )

  const view = useRef<HTMLDivElement>(null)
  const isTouch = useCoarseInput()
  const commentLabel = (line: string) => t('Comment on line {line}', { line })
  useEffect(() => letKeysReachDiff(view.current!), [shown, layout, wrapLines])
  useEffect(() => wordDiffView(view.current!), [])

  return (
    <>
      {renderAbove?.(shown)}
      <div
        ref={view}
        role="presentation"
        onKeyDown={(event) => handleCommentKey(event, commentLabel)}
        onClick={(event) => isTouch && handleCommentTap(event, commentLabel)}
      >
        <DiffView
          diffFile={shown}
          diffViewMode={layout === 'split' ? DiffModeEnum.Split : DiffModeEnum.Unified}
          diffViewTheme={useDiffTheme()}
          diffViewFontSize={12}
          diffViewHighlight
          diffViewWrap={wrapLines}
          diffViewAddWidget={renderNewComment !== undefined}
          renderWidgetLine={renderWidgetLine}
          {...(placed && { extendData: placed, renderExtendLine })}
        />
      </div>
    </>
  )
}
