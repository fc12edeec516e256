/*
 * Puts a finished diff comment into the inbox of the message it belongs to, then tells the user
 * where it went if they can't see that message. The stores are read at the moment of the call, so
 * the result follows the view that is open when the comment is sent.
 */
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'
import type { CommentedLine } from './useTypedCommentStore.ts'

export function addCommentToPrompt(
  comment: CommentedLine & { body: string },
  projectId: string,
  worktreePath: string | undefined,
): void {
  // Undefined if there is no review context; the target is then resolved from the app state,
  // project and worktree alone.
  const origin = usePanelStore.getState().gitReviewContext?.originComposerId
  const composer = resolveDiffCommentTarget(useAppStore.getState(), projectId, worktreePath, origin)
  useComposerInputInboxStore.getState().enqueue(composer, [{ kind: 'diff_comment', ...comment }])
  tellWhereUnseen(composer)
}

/**
 * Shows a toast that says to which message the comment was added. Only needed if that message isn't visible:
 * on a phone, behind the full-window review, or if the panel shows another folder.
 */
function tellWhereUnseen(composer: string): void {
  const state = useAppStore.getState()
  const { view, threads } = state
  // A draft is matched by its key, so project p1 needs the composer "draft:p1". A thread that is
  // open in its own window doesn't count as seen here.
  const isSeen =
    view.kind === 'draft'
      ? composer === `draft:${view.projectId}`
      : selectIsThreadShown(state, composer) &&
        !useThreadWindowsStore.getState().ownWindowThreadIds.has(composer)
  // Even a message that counts as seen gets a toast in the compact layout or while the review
  // overlay is open.
  if (isSeen && !isCompactLayout() && !usePanelStore.getState().gitOverlayOpen) return
  // Stays undefined for a draft, which matches no thread id, so the toast falls back to the text
  // without a name.
  const title = isSeen ? undefined : threads.find(({ id }) => id === composer)?.title
  toast.success(
    title ? t('Added to the message in “{thread}”', { thread: title }) : t('Added to the message'),
  )
}
