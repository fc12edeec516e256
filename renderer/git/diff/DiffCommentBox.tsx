import { type KeyboardEvent, useEffect, useState } from 'react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { TextArea } from '../../frame/controls/TextArea.tsx'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'

type Props = {
  line: Omit<Extract<PromptSegment, { kind: 'diff_comment' }>, 'kind' | 'body'>
  projectId: string
  worktreePath: string | undefined
  onClose: () => void
  onEditingChange: (isEditing: boolean) => void
}

/** The comment is kept nowhere: it becomes a part of the next prompt. */
export function DiffCommentBox({ line, projectId, worktreePath, onClose, onEditingChange }: Props) {
  const [text, setText] = useState('')
  const body = text.trim()

  useEffect(() => {
    onEditingChange(true)
    return () => onEditingChange(false)
  }, [onEditingChange])

  function submit(): void {
    if (!body) return
    const origin = usePanelStore.getState().gitReviewContext?.originComposerId
    const composer = resolveDiffCommentTarget(useAppStore.getState(), projectId, worktreePath, origin)
    useComposerInputInboxStore.getState().enqueue(composer, [{ kind: 'diff_comment', ...line, body }])
    onClose()
  }

  function handleKeyDown(event: KeyboardEvent): void {
    const isSubmit = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    if (event.nativeEvent.isComposing || (!isSubmit && event.key !== 'Escape')) return
    // Escape must not close the whole review around a comment.
    event.preventDefault()
    event.stopPropagation()
    if (isSubmit) submit()
    else if (!body) onClose()
  }

  return (
    <div className="quorvane-diff-comment flex flex-col gap-2 border-y border-border bg-content p-2 font-sans text-sm">
      <TextArea
        autoFocus
        fullWidth
        rows={3}
        className="resize-y"
        aria-label={t('Comment on line {line}', { line: line.lineNumber })}
        placeholder={t('What should the agent know about this line?')}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={handleKeyDown}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onPress={onClose}>
          {t('Cancel')}
        </Button>
        <Button size="sm" isDisabled={!body} onPress={submit}>
          {t('Add to prompt')}
        </Button>
      </div>
    </div>
  )
}
