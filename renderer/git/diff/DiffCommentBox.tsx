import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { addCommentToPrompt } from './addCommentToPrompt.ts'
import { LineCommentForm } from './LineCommentForm.tsx'
import { type CommentedLine, keepTypedComment, readTypedComment } from './useTypedCommentStore.ts'

export type DiffCommentBoxProps = {
  line: CommentedLine
  /** Where the file has changed since the comment was begun. */
  lineNumberNow?: number
  /** It stands where the line was, or above the diff: only its text tells what it is about. */
  isLineGone?: boolean
  storeKey: string
  projectId: string
  worktreePath: string | undefined
  onClose: () => void
  onEditingChange: ((isEditing: boolean) => void) | undefined
}

/** A finished comment becomes a part of the next prompt. */
export const DiffCommentBox = memo(function DiffCommentBox(props: DiffCommentBoxProps) {
  const { line, lineNumberNow: lineNumber = line.lineNumber, isLineGone } = props
  const { storeKey, projectId, worktreePath, onEditingChange } = props
  const keep = (text: string) => keepTypedComment(storeKey, line, text)
  function close(): void {
    keep('')
    props.onClose()
  }
  function submit(body: string): void {
    addCommentToPrompt({ ...line, lineNumber, body }, projectId, worktreePath)
    close()
  }

  return (
    <LineCommentForm
      label={t('Comment on line {line}', { line: lineNumber })}
      quote={isLineGone ? line.lineText : undefined}
      placeholder={t('What should the agent know about this line?')}
      submitLabel={t('Add to prompt')}
      onSubmit={submit}
      typed={readTypedComment(storeKey, line)}
      onType={keep}
      onClose={close}
      onEditingChange={onEditingChange}
    />
  )
})
