import { useEffect, useEffectEvent, useState } from 'react'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { addCommentToPrompt } from './addCommentToPrompt.ts'
import { LineCommentForm } from './LineCommentForm.tsx'
import { type CommentedLine, keepTypedComment, useTypedComment } from './useTypedCommentStore.ts'

export type DiffCommentBoxProps = {
  line: CommentedLine
  /** The current line number, if the file has changed since the comment was started. */
  lineNumberNow?: number
  /**
   * Whether the diff doesn't show the line, because it is gone or folded. The box then quotes the line's text
   * to show what the comment is about.
   */
  isLineGone?: boolean
  storeKey: string
  projectId: string
  worktreePath: string | undefined
  onClose: () => void
  onEditingChange: ((isEditing: boolean) => void) | undefined
}

/** The box for a comment on a line, which becomes a part of the next prompt. */
export const DiffCommentBox = memo(function DiffCommentBox(props: DiffCommentBoxProps) {
  const { line, lineNumberNow: lineNumber = line.lineNumber, isLineGone } = props
  const { storeKey, projectId, worktreePath, onEditingChange } = props
  const typed = useTypedComment(storeKey, line)
  /** The text that this box last showed, to detect when the comment is edited elsewhere. */
  const [own, setOwn] = useState(typed)
  // The panel and the full review may show the same line. When its comment is edited in the other one,
  // remount this form with the newer text.
  const [fromElsewhere, setFromElsewhere] = useState(0)
  if (typed !== undefined && typed !== own) {
    setOwn(typed)
    setFromElsewhere(fromElsewhere + 1)
  }
  const isEndedElsewhere = typed === undefined && own !== undefined
  const endHere = useEffectEvent(() => props.onClose())
  useEffect(() => {
    if (isEndedElsewhere) endHere()
  }, [isEndedElsewhere])

  function keep(text: string): void {
    setOwn(text.trim() ? text : undefined)
    keepTypedComment(storeKey, line, text)
  }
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
      key={fromElsewhere}
      label={t('Comment on line {line}', { line: lineNumber })}
      quote={isLineGone ? line.lineText : undefined}
      placeholder={t('What should the agent know about this line?')}
      submitLabel={t('Add to prompt')}
      onSubmit={submit}
      typed={typed}
      onType={keep}
      onClose={close}
      onEditingChange={onEditingChange}
    />
  )
})
