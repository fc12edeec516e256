import {
  type DiffFile,
  DiffModeEnum,
  DiffView,
  setEnableFastDiffTemplate,
  SplitSide,
} from '@git-diff-view/react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { t } from '../../frame/text/t.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { handleCommentKey, letKeysReachDiff } from './commentKeys.ts'
import { useDiffTheme } from './diffBuildClient.ts'
import { DiffCommentBox } from './DiffCommentBox.tsx'
import './diffView.css'

setEnableFastDiffTemplate(true)

export type DiffLayout = 'split' | 'unified'

export type CommentableDiffViewProps = {
  diffFile: DiffFile
  target: ReviewTarget
  file: Pick<GitFileChange, 'path' | 'staged'>
  layout: DiffLayout
  wrapLines?: boolean
  onEditingChange?: (isEditing: boolean) => void
}

type Widget = { lineNumber: number; side: SplitSide; onClose: () => void }

/** A diff whose lines take comments for the agent. */
export function CommentableDiffView(props: CommentableDiffViewProps) {
  const { diffFile, target, layout, wrapLines = false, onEditingChange } = props
  const { path, staged } = props.file
  // A newer diff would take the box away with what is typed in it, so it waits.
  const [isEditing, setEditing] = useState(false)
  const [shown, setShown] = useState(diffFile)
  if (!isEditing && shown !== diffFile) setShown(diffFile)

  const handleEditingChange = useCallback(
    (isOn: boolean) => {
      setEditing(isOn)
      onEditingChange?.(isOn)
    },
    [onEditingChange],
  )
  const renderWidgetLine = useCallback(
    ({ lineNumber, side, onClose }: Widget) => (
      <DiffCommentBox
        line={{ path, staged, lineNumber, side: side === SplitSide.old ? 'old' : 'new' }}
        projectId={target.project.id}
        worktreePath={target.worktreePath}
        onClose={onClose}
        onEditingChange={handleEditingChange}
      />
    ),
    [path, staged, target.project.id, target.worktreePath, handleEditingChange],
  )

  const view = useRef<HTMLDivElement>(null)
  useEffect(() => letKeysReachDiff(view.current!), [shown, layout, wrapLines])

  return (
    <div
      ref={view}
      role="presentation"
      onKeyDown={(event) => handleCommentKey(event, (line) => t('Comment on line {line}', { line }))}
    >
      <DiffView
        diffFile={shown}
        diffViewMode={layout === 'split' ? DiffModeEnum.Split : DiffModeEnum.Unified}
        diffViewTheme={useDiffTheme()}
        diffViewFontSize={12}
        diffViewHighlight
        diffViewWrap={wrapLines}
        diffViewAddWidget
        renderWidgetLine={renderWidgetLine}
      />
    </div>
  )
}
