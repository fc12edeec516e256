import { type DiffFile, SplitSide } from '@git-diff-view/react'
import { useCallback, useMemo, useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { DiffCommentBox } from './DiffCommentBox.tsx'
import { DiffLinesView, type DiffLinesViewProps, type NewCommentPlace } from './DiffLinesView.tsx'
import { listTypedComments, type TypedComment } from './useTypedCommentStore.ts'

export type CommentableDiffViewProps = Pick<
  DiffLinesViewProps,
  'diffFile' | 'layout' | 'wrapLines' | 'onEditingChange'
> & {
  target: ReviewTarget
  file: Pick<GitFileChange, 'path' | 'staged'>
}

/** A diff whose lines take comments for the agent. */
export function CommentableDiffView(props: CommentableDiffViewProps) {
  const { target, file } = props
  return <CommentableFile key={`${target.storeKey} ${file.staged} ${file.path}`} {...props} />
}

function CommentableFile({ target, file, ...view }: CommentableDiffViewProps) {
  const { path, staged } = file
  const { project, storeKey, worktreePath } = target
  // Read once: what is typed from now on stands in boxes that are there.
  const [found, setFound] = useState(() => listTypedComments(storeKey, file))
  const { placed, unplaced } = useMemo(() => placeComments(found, view.diffFile), [found, view.diffFile])

  const renderFound = useCallback(
    ({ text, ...line }: TypedComment, onEditingChange?: (isEditing: boolean) => void) => {
      // The diff view hands out copies of its own.
      const isOther = ({ side, lineNumber }: TypedComment) =>
        side !== line.side || lineNumber !== line.lineNumber
      return (
        <DiffCommentBox
          key={`${line.side} ${line.lineNumber}`}
          line={line}
          typed={text}
          storeKey={storeKey}
          projectId={project.id}
          worktreePath={worktreePath}
          onClose={() => setFound((all) => all.filter(isOther))}
          onEditingChange={onEditingChange}
        />
      )
    },
    [storeKey, project.id, worktreePath],
  )
  const renderNewComment = useCallback(
    ({ lineNumber, side, lineText, ...box }: NewCommentPlace) => (
      <DiffCommentBox
        {...box}
        line={{ path, staged, lineNumber, side, lineText }}
        storeKey={storeKey}
        projectId={project.id}
        worktreePath={worktreePath}
      />
    ),
    [path, staged, storeKey, project.id, worktreePath],
  )
  return (
    <>
      {unplaced.map((comment) => renderFound(comment))}
      <DiffLinesView
        {...view}
        renderNewComment={renderNewComment}
        comments={placed}
        renderComments={renderFound}
      />
    </>
  )
}

type Placed = Record<string, { data: TypedComment }>

/** The line of a comment may have gone from the diff since. */
function placeComments(comments: readonly TypedComment[], diffFile: DiffFile) {
  const placed = { oldFile: {} as Placed, newFile: {} as Placed }
  const unplaced = comments.filter((comment) => {
    const { side, lineNumber } = comment
    const isOld = side === 'old'
    const shown = diffFile.getUnifiedLineByLineNumber(lineNumber, isOld ? SplitSide.old : SplitSide.new)
    if (!shown || shown.isHidden) return true
    placed[isOld ? 'oldFile' : 'newFile'][lineNumber] = { data: comment }
    return false
  })
  return { placed, unplaced }
}
