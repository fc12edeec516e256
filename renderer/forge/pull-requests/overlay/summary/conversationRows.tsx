/*
 * Draws the entries of the conversation: single comments, reviews, and threads attached to a file.
 * A thread uses the same row for its comments as the conversation does, so reactions and editing
 * behave alike in both. Whether a comment can be edited isn't decided here: the rows receive a
 * save function or undefined from `usePrCommentEditor` and pass it on to the comment body.
 */
import type { ReactNode } from 'react'
import type {
  PrAuthor,
  PrComment,
  PrReview,
  PrReviewThread,
} from '../../../../contracts/records/git/pullRequest.ts'
import { RelativeTime } from '../../../../frame/controls/RelativeTime.tsx'
import { t } from '../../../../frame/text/t.ts'
import { EditableCommentBody } from '../../parts/EditableCommentBody.tsx'
import { ForgeMarkdown } from '../../parts/ForgeMarkdown.tsx'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'
import { DiffSideBadge, PrReviewStateBadge } from '../../parts/reviewState.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrReactionChips, PrReactionPicker } from './PrReactions.tsx'
import type { usePrCommentEditor } from './usePrCommentEditor.ts'
import { usePrReactions } from './usePrReactions.ts'

type HeadProps = { author: PrAuthor; at: string; children?: ReactNode; action?: ReactNode }

/**
 * An empty `at` leaves out the time. The action is pushed to the right edge, whatever stands
 * before it.
 */
const RowHead = ({ author, at, children, action }: HeadProps) => (
  <header className="flex min-h-6 min-w-0 items-center gap-2 text-xs text-muted">
    <PrAuthorAvatar author={author} />
    <span className="truncate text-sm font-medium text-foreground">{author.login}</span>
    {children}
    {at && <RelativeTime iso={at} className="shrink-0" />}
    <span className="ml-auto">{action}</span>
  </header>
)

type CommentProps = {
  comment: PrComment
  disabled: boolean
  /**
   * Unwrapped twice, because the hook returns a function that in turn returns the save function
   * for one comment, or undefined if the viewer may not edit it.
   */
  onSave: ReturnType<ReturnType<typeof usePrCommentEditor>>
}

export function PrCommentRow({ comment, disabled, onSave }: CommentProps) {
  const { draftKey } = usePrScope()
  // The picker in the header and the chips below the text share the result of this one call, so
  // both see the same counts and the same pending reactions. The id of the comment is also part of
  // `keptAs` below, which keeps the edits of different comments apart.
  const reactions = usePrReactions(comment.id, comment.reactions)
  return (
    <article className="flex flex-col gap-1.5">
      <RowHead author={comment.author} at={comment.createdAt} action={<PrReactionPicker {...reactions} />} />
      <div className="flex flex-col gap-2 pl-7">
        <EditableCommentBody
          body={comment.body}
          keptAs={`${draftKey}:edit:${comment.id}`}
          disabled={disabled}
          onSave={onSave}
        />
        <PrReactionChips {...reactions} />
      </div>
    </article>
  )
}

/**
 * Reviews have neither reactions nor editing here. An approval may come without text, and then
 * only the header is shown.
 */
export function PrReviewRow({ review }: { review: PrReview }) {
  return (
    <article className="flex flex-col gap-1.5">
      <RowHead author={review.author} at={review.submittedAt}>
        <PrReviewStateBadge state={review.state} />
      </RowHead>
      {review.body && (
        <div className="pl-7">
          <ForgeMarkdown text={review.body} />
        </div>
      )}
    </article>
  )
}

type ThreadProps = {
  thread: PrReviewThread
  disabled: boolean
  /**
   * Called with the id of the thread below. That makes the editor check the capability for inline
   * comments instead of the one for the conversation.
   */
  editorOf: ReturnType<typeof usePrCommentEditor>
}

export function PrReviewThreadCard({ thread, disabled, editorOf }: ThreadProps) {
  const { openFile } = usePrOverlayNavigation()
  const { path, line, side, isResolved, isOutdated } = thread
  const place = line === undefined ? path : `${path}:${line}`
  return (
    <article className="flex flex-col gap-3 rounded-md border border-border px-3 py-2.5">
      <header className="flex min-w-0 flex-wrap items-center gap-2 text-xs">
        {path && (
          <button
            type="button"
            aria-label={t('Open {place}', { place })}
            className="min-w-0 truncate font-mono text-accent-soft-foreground hover:underline"
            onClick={() => openFile(path, line, side)}
          >
            {place}
          </button>
        )}
        <DiffSideBadge side={side} />
        <span className={isResolved ? 'text-success' : 'text-warning'}>
          {isResolved ? t('Resolved') : t('Unresolved')}
        </span>
        {isOutdated && <span className="text-muted">{t('Outdated')}</span>}
      </header>
      {thread.comments.map((comment) => (
        <PrCommentRow
          key={comment.id}
          comment={comment}
          disabled={disabled}
          onSave={editorOf(comment, thread.id)}
        />
      ))}
    </article>
  )
}
