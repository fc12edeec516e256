import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { LineCommentForm } from './LineCommentForm.tsx'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'
import { type CommentedLine, keepTypedComment } from './useTypedCommentStore.ts'

type Props = {
  line: CommentedLine
  /** What was typed before its diff went away. */
  typed?: string
  storeKey: string
  projectId: string
  worktreePath: string | undefined
  onClose: () => void
  onEditingChange: ((isEditing: boolean) => void) | undefined
}

/** A finished comment becomes a part of the next prompt. */
export const DiffCommentBox = memo(function DiffCommentBox(props: Props) {
  const { line, typed, storeKey, projectId, worktreePath, onEditingChange } = props
  const keep = (text: string) => keepTypedComment(storeKey, line, text)
  function close(): void {
    keep('')
    props.onClose()
  }
  function submit(body: string): void {
    const origin = usePanelStore.getState().gitReviewContext?.originComposerId
    const composer = resolveDiffCommentTarget(useAppStore.getState(), projectId, worktreePath, origin)
    useComposerInputInboxStore.getState().enqueue(composer, [{ kind: 'diff_comment', ...line, body }])
    // Elsewhere it is seen to arrive: a phone has the composer on another page.
    if (isCompactLayout()) toast.success(t('Added to the message'))
    close()
  }

  return (
    <LineCommentForm
      label={t('Comment on line {line}', { line: line.lineNumber })}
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
