import { useCallback } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { DiffCommentBox } from './DiffCommentBox.tsx'
import { DiffLinesView, type DiffLinesViewProps, type NewCommentPlace } from './DiffLinesView.tsx'

export type CommentableDiffViewProps = Pick<
  DiffLinesViewProps,
  'diffFile' | 'layout' | 'wrapLines' | 'onEditingChange'
> & {
  target: ReviewTarget
  file: Pick<GitFileChange, 'path' | 'staged'>
}

/** A diff whose lines take comments for the agent. */
export function CommentableDiffView({ target, file, ...view }: CommentableDiffViewProps) {
  const { path, staged } = file
  const { project, worktreePath } = target
  const renderNewComment = useCallback(
    ({ lineNumber, side, ...box }: NewCommentPlace) => (
      <DiffCommentBox
        {...box}
        line={{ path, staged, lineNumber, side }}
        projectId={project.id}
        worktreePath={worktreePath}
      />
    ),
    [path, staged, project.id, worktreePath],
  )
  return <DiffLinesView {...view} renderNewComment={renderNewComment} />
}
