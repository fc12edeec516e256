import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { LineCommentForm } from './LineCommentForm.tsx'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'

type Props = {
  line: Omit<Extract<PromptSegment, { kind: 'diff_comment' }>, 'kind' | 'body'>
  projectId: string
  worktreePath: string | undefined
  onClose: () => void
  onEditingChange: (isEditing: boolean) => void
}

/** The comment is kept nowhere: it becomes a part of the next prompt. */
export const DiffCommentBox = memo(function DiffCommentBox(props: Props) {
  const { line, projectId, worktreePath, onClose, onEditingChange } = props
  function submit(body: string): void {
    const origin = usePanelStore.getState().gitReviewContext?.originComposerId
    const composer = resolveDiffCommentTarget(useAppStore.getState(), projectId, worktreePath, origin)
    useComposerInputInboxStore.getState().enqueue(composer, [{ kind: 'diff_comment', ...line, body }])
    onClose()
  }

  return (
    <LineCommentForm
      label={t('Comment on line {line}', { line: line.lineNumber })}
      placeholder={t('What should the agent know about this line?')}
      submitLabel={t('Add to prompt')}
      onSubmit={submit}
      onClose={onClose}
      onEditingChange={onEditingChange}
    />
  )
})
