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

/** Where a comment is being written. While it is mounted, it says that it holds text. */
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
  /** Without it, lines take no comments. Keep it stable. */
  renderNewComment?: ((place: NewCommentPlace) => ReactNode) | undefined
  /** What stands under which lines. The diff that is shown may be an earlier one than the last that was given. */
  comments?: LineExtras<Comments> | ((shown: DiffFile) => LineExtras<Comments>)
  /** What stands above the lines. */
  renderAbove?: (shown: DiffFile) => ReactNode
  renderComments?: (comments: Comments, onEditingChange: (isEditing: boolean) => void) => ReactNode
}

/** Enough to find the line by. Those of built files may be endless. */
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
  // A newer diff would take the boxes away with what is typed in them, so it waits.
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
    // Side by side, the view asks for the other side's comments too.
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
