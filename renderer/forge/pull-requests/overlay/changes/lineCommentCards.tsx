/*
 * Renders what stands below a diff line: cards for review threads and drafts, and forms for
 * comments being written. Two stores share the state: one holds the text of open forms by id, the
 * other holds the drafts. Submitting a new form adds a draft and then ends the open comment.
 * Editing a draft begins an open comment under the draft's own id, which turns its card into a
 * form until that comment ends. Because the typed text lives in a store, a form that is mounted
 * again can continue with it.
 */
import { Check, MessageSquareQuote, Pencil, Sparkles, Trash2 } from 'lucide-react'
import { type ReactNode, useEffectEvent, useLayoutEffect } from 'react'
import type { DiffSide, PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { RelativeTime } from '../../../../frame/controls/RelativeTime.tsx'
import { memo } from '../../../../frame/text/memo.ts'
import { t } from '../../../../frame/text/t.ts'
import { offerUndo } from '../../../../frame/toast/offerUndo.ts'
import { LineCommentForm } from '../../../../git/diff/LineCommentForm.tsx'
import { ForgeMarkdown } from '../../parts/ForgeMarkdown.tsx'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'
import { type OpenComment, useOpenCommentStore } from '../review/useOpenCommentStore.ts'
import { type PrDraftComment, usePrDraftCommentStore } from '../review/usePrDraftCommentStore.ts'
import type { LineComments } from './placeLineComments.ts'

/** The line that a question to an agent is about. */
export type LineQuestion = { path: string; line: number; side: DiffSide; text: string }

export type LineCommentHandlers = {
  draftKey: string
  /** Returns the fingerprint of the file's current change. */
  fingerprintNow: () => string
  /**
   * May be undefined. A new comment then keeps the commit that it was opened on.
   */
  headSha: string | undefined
  /** Only set while an agent is available. */
  onAsk?: ((question: LineQuestion) => void) | undefined
  onEditingChange?: (isEditing: boolean) => void
}

/** All comments below one line: review threads, the user's draft comments, and open forms. */
export const LineCommentsBlock = memo(function LineCommentsBlock({
  data,
  ...handlers
}: LineCommentHandlers & { data: LineComments }) {
  return (
    <div className="flex flex-col gap-2 border-y border-border bg-content p-2 font-sans text-sm whitespace-normal [&>.quorvane-diff-comment]:border-0 [&>.quorvane-diff-comment]:p-0">
      {data.threads.map((thread) => (
        <ReviewThreadCard key={thread.id} thread={thread} onAsk={handlers.onAsk} />
      ))}
      {data.drafts.map((draft) => (
        <DraftCommentCard key={draft.id} draft={draft} {...handlers} />
      ))}
      {data.open.map((comment) => (
        <NewCommentForm key={comment.id} comment={comment} {...handlers} />
      ))}
    </div>
  )
})

/**
 * Shows a thread read-only: resolved or not, its place, and its comments in the given order. It
 * needs no store, so it can also be used for threads that have no line in the diff.
 */
export function ReviewThreadCard({
  thread,
  onAsk,
}: {
  thread: PrReviewThread
  onAsk?: LineCommentHandlers['onAsk']
}) {
  const { path, line, side, comments, isResolved, isOutdated } = thread
  // A question needs a path and a line, so the button is missing for a thread without them. The
  // agent gets the whole conversation as one text: the bodies "a" and "b" are joined with an empty
  // line between them, without their authors.
  const ask =
    onAsk && path && line !== undefined
      ? () => onAsk({ path, line, side, text: comments.map(({ body }) => body).join('\n\n') })
      : undefined
  return (
    <Card
      label={t('Review thread')}
      heading={
        <>
          {isResolved ? (
            <Check aria-hidden className="size-3.5 text-success" />
          ) : (
            <MessageSquareQuote aria-hidden className="size-3.5" />
          )}
          {isResolved ? t('Resolved') : t('Unresolved')}
          {isOutdated && <span>· {t('Outdated')}</span>}
        </>
      }
      place={path && (line === undefined ? path : `${path}:${line}`)}
      actions={ask && <AskAboutLineButton onAsk={ask} />}
    >
      {comments.map(({ id, author, createdAt, body }) => (
        <div key={id} className="flex flex-col gap-1">
          <div className="flex items-center gap-1.5 text-xs">
            <PrAuthorAvatar author={author} size="xs" />
            <span className="font-medium">{author.login}</span>
            <RelativeTime iso={createdAt} className="text-muted" />
          </div>
          <ForgeMarkdown text={body} />
        </div>
      ))}
    </Card>
  )
}

/**
 * Switches between a card and a form for the same draft. `isOutdated` is false unless the caller
 * sets it, and it takes away asking and editing, which both refer to a current line. Deleting
 * stays possible.
 */
export function DraftCommentCard({
  draft,
  isOutdated = false,
  draftKey,
  fingerprintNow,
  onAsk,
  onEditingChange,
}: LineCommentHandlers & { draft: PrDraftComment; isOutdated?: boolean }) {
  const { id, path, line, side, body, headSha } = draft
  // Compares with undefined because an empty text is still an open form: a user who clears the
  // field must not be thrown back to the card. The selector returns a boolean, so typing doesn't
  // render this card again through the subscription.
  const isEditing = useOpenCommentStore((state) => state.texts[id] !== undefined)
  const { begin, type, end } = useOpenCommentStore.getState()
  const { add, update, remove } = usePrDraftCommentStore.getState()
  if (isEditing) {
    // Ending the open comment removes the reason for `isEditing`, so the same component shows the
    // card again. Cancelling uses this too and leaves the draft's body as it was.
    const close = () => end(draftKey, id)
    return (
      <LineCommentForm
        label={t('Comment on line {line}', { line })}
        initial={body}
        typed={useOpenCommentStore.getState().texts[id]}
        onType={(text) => type(id, text)}
        submitLabel={t('Save')}
        onSubmit={(text) => {
          // Write the text to the draft before closing, so that the card that replaces the form
          // shows the new body.
          update(draftKey, id, text)
          close()
        }}
        onClose={close}
        onEditingChange={onEditingChange}
      />
    )
  }
  // Reuses the draft's id, which is how `isEditing` finds the text, and starts from the current
  // body. The fingerprint is taken at this moment, but `headSha` stays that of the draft, as
  // editing doesn't move the comment to another commit.
  const edit = () => begin(draftKey, { id, path, side, line, headSha, fingerprint: fingerprintNow() }, body)
  return (
    <Card
      label={t('Comment in your review')}
      heading={
        <>
          <Pencil aria-hidden className="size-3.5 text-warning" />
          {t('Not sent yet')}
          {isOutdated && <span>· {t('Outdated')}</span>}
        </>
      }
      place={`${path}:${line}`}
      actions={
        <>
          {onAsk && !isOutdated && (
            <AskAboutLineButton onAsk={() => onAsk({ path, line, side, text: body })} />
          )}
          {!isOutdated && (
            <Button size="sm" variant="ghost" onPress={edit}>
              <Pencil /> {t('Edit')}
            </Button>
          )}
          <Button
            size="sm"
            variant="ghost"
            onPress={() => {
              // Deletes at once, without asking first. The callback keeps the whole `draft`
              // object, so undoing can add it again after the store has dropped it.
              remove(draftKey, id)
              offerUndo(t('The comment was deleted.'), () => add(draftKey, draft))
            }}
          >
            <Trash2 /> {t('Delete')}
          </Button>
        </>
      }
    >
      <ForgeMarkdown text={body} />
    </Card>
  )
}

/**
 * The form for a new comment. While it is open, the diff doesn't update, so the comment belongs to the commit
 * that the user saw when opening it. If newer commits don't change the file, the comment belongs to the
 * newest one.
 */
export function NewCommentForm({
  comment,
  draftKey,
  fingerprintNow,
  headSha,
  onEditingChange,
}: LineCommentHandlers & { comment: OpenComment }) {
  // Read without subscribing: the form reports each change through `onType`, and only needs the
  // stored text when it renders.
  const { type, end } = useOpenCommentStore.getState()
  const { id, path, side, line, fingerprint } = comment
  const close = () => end(draftKey, id)
  return (
    <LineCommentForm
      label={t('Comment on line {line}', { line })}
      placeholder={t('It will be sent with your review.')}
      typed={useOpenCommentStore.getState().texts[id]}
      onType={(text) => type(id, text)}
      submitLabel={t('Add to review')}
      onSubmit={(body) => {
        // Equal fingerprints mean that the file's change is the same as when the form was opened.
        // Opened on commit A with B as the head now, the comment gets B if they are equal, and A
        // if they differ. A draft with A is then listed as unplaced by `placeLineComments`,
        // because its commit isn't the head.
        const writtenOn = (fingerprint === fingerprintNow() && headSha) || comment.headSha
        usePrDraftCommentStore.getState().add(draftKey, { path, side, line, body, headSha: writtenOn })
        close()
      }}
      onClose={close}
      onEditingChange={onEditingChange}
    />
  )
}

/**
 * Opens our own form instead of the diff view's comment box, which would disappear with its text when the
 * file is collapsed or the tab changes.
 */
export function BeginComment({ onBegin, onClose }: { onBegin: () => void; onClose: () => void }) {
  // An effect event sees the callbacks of the latest render, so the effect below can do without
  // dependencies. Our form is begun before the diff view's box is closed.
  const begin = useEffectEvent(() => {
    onBegin()
    onClose()
  })
  // A layout effect runs before the browser paints, so the empty box of the diff view doesn't
  // flash up. The empty list keeps later renders from beginning another comment.
  useLayoutEffect(() => begin(), [])
  return null
}

export const AskAboutLineButton = ({ onAsk }: { onAsk: () => void }) => (
  <Button size="sm" variant="ghost" onPress={onAsk}>
    <Sparkles /> {t('Ask an agent')}
  </Button>
)

type CardProps = {
  label: string
  heading: ReactNode
  place: string
  actions: ReactNode
  children: ReactNode
}

/**
 * The shared frame of threads and drafts. The footer is left out when `actions` is undefined, as
 * for a thread that can't be asked about.
 */
const Card = ({ label, heading, place, actions, children }: CardProps) => (
  <article
    aria-label={label}
    className="flex flex-col gap-2 rounded-md border border-border bg-content p-2.5"
  >
    <header className="flex min-w-0 items-center gap-1.5 text-xs text-muted">
      {heading}
      {/* The end of the path matters more, so truncate its start. */}
      <span title={place} className="ms-auto flex min-w-0 font-mono">
        <span dir="rtl" className="truncate">
          <bdi dir="ltr">{place}</bdi>
        </span>
      </span>
    </header>
    {children}
    {actions && <footer className="flex flex-wrap gap-1">{actions}</footer>}
  </article>
)
