import { type DiffFile, SplitSide } from '@git-diff-view/react'
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { DiffCommentBox, type DiffCommentBoxProps } from './DiffCommentBox.tsx'
import { DiffLinesView, type DiffLinesViewProps, type NewCommentPlace } from './DiffLinesView.tsx'
import { type CommentedLine, listTypedComments, readTypedComment } from './useTypedCommentStore.ts'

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
  const [found, setFound] = useState<CommentedLine[]>(() => listTypedComments(storeKey, file))
  const { placed, unplaced } = useMemo(() => placeComments(found, view.diffFile), [found, view.diffFile])

  const renderFound = useCallback(
    (line: CommentedLine, onEditingChange?: (isEditing: boolean) => void) => (
      <DiffCommentBox
        key={`${line.side} ${line.lineNumber}`}
        line={line}
        storeKey={storeKey}
        projectId={project.id}
        worktreePath={worktreePath}
        onClose={() => setFound((all) => withoutLine(all, line))}
        onEditingChange={onEditingChange}
      />
    ),
    [storeKey, project.id, worktreePath],
  )
  const renderNewComment = useCallback(
    ({ lineNumber, side, lineText, ...box }: NewCommentPlace) => (
      <NewCommentBox
        {...box}
        line={{ path, staged, lineNumber, side, lineText }}
        storeKey={storeKey}
        projectId={project.id}
        worktreePath={worktreePath}
        setFound={setFound}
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

type NewCommentBoxProps = DiffCommentBoxProps & {
  setFound: (change: (all: CommentedLine[]) => CommentedLine[]) => void
}

/** The diff view has one such box, and takes it away for the next line and for another layout. What it holds stays. */
function NewCommentBox({ setFound, ...box }: NewCommentBoxProps) {
  const { line, storeKey } = box
  const takeOver = useEffectEvent(() => setFound((all) => withoutLine(all, line)))
  const handOver = useEffectEvent(() => {
    if (readTypedComment(storeKey, line)) setFound((all) => [...withoutLine(all, line), line])
  })
  useEffect(() => {
    takeOver()
    return () => handOver()
  }, [])
  return <DiffCommentBox {...box} />
}

/** The diff view hands out copies of its own. */
const withoutLine = (all: CommentedLine[], { side, lineNumber }: CommentedLine) =>
  all.filter((one) => one.side !== side || one.lineNumber !== lineNumber)

type Placed = Record<string, { data: CommentedLine }>

/** The line of a comment may have gone from the diff since. */
function placeComments(comments: readonly CommentedLine[], diffFile: DiffFile) {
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
