import { type DiffFile, SplitSide } from '@git-diff-view/react'
import { type RefObject, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { DiffCommentBox, type DiffCommentBoxProps } from './DiffCommentBox.tsx'
import {
  DiffLinesView,
  type DiffLinesViewProps,
  type NewCommentPlace,
  readLineText,
} from './DiffLinesView.tsx'
import { findCommentedLine } from './findCommentedLine.ts'
import {
  type CommentedLine,
  listTypedComments,
  readTypedComment,
  watchTypedComments,
} from './useTypedCommentStore.ts'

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
  const [found, setFound] = useState<CommentedLine[]>(() => listTypedComments(storeKey, file))
  const newLineRef = useRef<CommentedLine>(undefined)
  // Comments that the user types in the full-window review are added here, too, so that they are visible once
  // it is closed.
  useEffect(
    () =>
      watchTypedComments((key, line) => {
        const isHere = key === storeKey && line.path === path && line.staged === staged
        if (!isHere || (newLineRef.current && isSameLine(line, newLineRef.current))) return
        setFound((all) => (all.some((held) => isSameLine(held, line)) ? all : [...all, line]))
      }),
    [storeKey, path, staged],
  )

  const renderFound = useCallback(
    ({ line, ...place }: FoundComment, onEditingChange?: (isEditing: boolean) => void) => (
      <DiffCommentBox
        key={`${line.side} ${line.lineNumber} ${line.lineText}`}
        {...place}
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
        newLineRef={newLineRef}
        setFound={setFound}
      />
    ),
    [path, staged, storeKey, project.id, worktreePath],
  )
  const place = useCallback((shown: DiffFile) => placeComments(found, shown).placed, [found])
  return (
    <DiffLinesView
      {...view}
      renderNewComment={renderNewComment}
      comments={place}
      renderAbove={(shown) =>
        placeComments(found, shown).unplaced.map((comment) => renderFound({ ...comment, isLineGone: true }))
      }
      renderComments={renderFound}
    />
  )
}

type NewCommentBoxProps = DiffCommentBoxProps & {
  newLineRef: RefObject<CommentedLine | undefined>
  setFound: (change: (all: CommentedLine[]) => CommentedLine[]) => void
}

/**
 * The box in which the user types a new comment. The diff view has only one such box, and unmounts it when
 * the user selects another line or layout. A comment that has text is then moved to the list of `found`
 * comments, so that it stays visible.
 */
function NewCommentBox({ newLineRef, setFound, ...box }: NewCommentBoxProps) {
  const { line, storeKey } = box
  const takeOver = useEffectEvent(() => {
    newLineRef.current = line
    setFound((all) => withoutLine(all, line))
  })
  const handOver = useEffectEvent(() => {
    newLineRef.current = undefined
    if (readTypedComment(storeKey, line)) setFound((all) => [...withoutLine(all, line), line])
  })
  useEffect(() => {
    takeOver()
    return () => handOver()
  }, [])
  return <DiffCommentBox {...box} />
}

const withoutLine = (all: CommentedLine[], line: CommentedLine) =>
  all.filter((held) => !isSameLine(held, line))

/** Compares by value, because the diff view copies the lines. */
const isSameLine = (one: CommentedLine, { side, lineNumber, lineText }: CommentedLine) =>
  one.side === side && one.lineNumber === lineNumber && one.lineText === lineText

/**
 * A comment, with its line in the current diff. The line's number may have changed since the comment was
 * started, or the line may be gone.
 */
type FoundComment = { line: CommentedLine } & Pick<DiffCommentBoxProps, 'lineNumberNow' | 'isLineGone'>

function locate(line: CommentedLine, diffFile: DiffFile): FoundComment {
  const { side } = line
  const textAt = (lineNumber: number) => readLineText(diffFile, { lineNumber, side })
  const lineNumberNow = findCommentedLine(line, diffFile.fileLineLength, textAt)
  return lineNumberNow === undefined ? { line, isLineGone: true } : { line, lineNumberNow }
}

type Placed = Record<string, { data: FoundComment }>

/**
 * Places each comment at its line, or where that line was. Those whose place is hidden or already taken are
 * `unplaced`.
 */
function placeComments(lines: readonly CommentedLine[], diffFile: DiffFile) {
  const placed = { oldFile: {} as Placed, newFile: {} as Placed }
  const comments = lines.map((line) => locate(line, diffFile))
  const unplaced = comments.filter((comment) => {
    const { line, lineNumberNow: lineNumber = line.lineNumber } = comment
    const isOld = line.side === 'old'
    const places = placed[isOld ? 'oldFile' : 'newFile']
    const shown = diffFile.getUnifiedLineByLineNumber(lineNumber, isOld ? SplitSide.old : SplitSide.new)
    if (!shown || shown.isHidden || places[lineNumber]) return true
    places[lineNumber] = { data: comment }
    return false
  })
  return { placed, unplaced }
}
