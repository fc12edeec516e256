import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { LineCommentForm } from './LineCommentForm.tsx'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'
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
    const origin = usePanelStore.getState().gitReviewContext?.originComposerId
    const composer = resolveDiffCommentTarget(useAppStore.getState(), projectId, worktreePath, origin)
    useComposerInputInboxStore
      .getState()
      .enqueue(composer, [{ kind: 'diff_comment', ...line, lineNumber, body }])
    tellWhereUnseen(composer)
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

/** A phone has the composer on another page, a review in the full window covers it, and a panel may show another folder. */
function tellWhereUnseen(composer: string): void {
  const state = useAppStore.getState()
  const { view, threads } = state
  const isSeen =
    view.kind === 'draft'
      ? composer === `draft:${view.projectId}`
      : selectIsThreadShown(state, composer) &&
        !useThreadWindowsStore.getState().ownWindowThreadIds.has(composer)
  if (isSeen && !isCompactLayout() && !usePanelStore.getState().gitOverlayOpen) return
  const title = isSeen ? undefined : threads.find(({ id }) => id === composer)?.title
  toast.success(
    title ? t('Added to the message in “{thread}”', { thread: title }) : t('Added to the message'),
  )
}
