import { Check, MessageSquareQuote, Pencil, Sparkles, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { DiffSide, PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { RelativeTime } from '../../../../frame/controls/RelativeTime.tsx'
import { t } from '../../../../frame/text/t.ts'
import type { NewCommentPlace } from '../../../../git/diff/DiffLinesView.tsx'
import { LineCommentForm } from '../../../../git/diff/LineCommentForm.tsx'
import { EditableCommentBody } from '../../parts/EditableCommentBody.tsx'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'
import type { PrDraftComment } from '../review/usePrDraftCommentStore.ts'
import type { LineComments } from './placeLineComments.ts'

/** What a question to an agent says about a line. */
export type LineQuestion = { path: string; line: number; side: DiffSide; text: string }

export type LineCommentHandlers = {
  onUpdate: (draftId: string, body: string) => void
  onDelete: (draftId: string) => void
  /** Only while an agent can be asked. */
  onAsk?: ((question: LineQuestion) => void) | undefined
  onEditingChange?: (isEditing: boolean) => void
}

/** All that stands under one line: what was said there, then what the user is about to say. */
export function LineCommentsBlock({ data, ...handlers }: LineCommentHandlers & { data: LineComments }) {
  return (
    <div className="flex flex-col gap-2 border-y border-border bg-content p-2 font-sans text-sm whitespace-normal">
      {data.threads.map((thread) => (
        <ReviewThreadCard key={thread.id} thread={thread} onAsk={handlers.onAsk} />
      ))}
      {data.drafts.map((draft) => (
        <DraftCommentCard key={draft.id} draft={draft} {...handlers} />
      ))}
    </div>
  )
}

export function ReviewThreadCard({
  thread,
  onAsk,
}: {
  thread: PrReviewThread
  onAsk?: LineCommentHandlers['onAsk']
}) {
  const { path, line, side, comments, isResolved, isOutdated } = thread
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
          {isResolved ? t('Resolved') : t('Not resolved')}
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
          <EditableCommentBody body={body} />
        </div>
      ))}
    </Card>
  )
}

export function DraftCommentCard({
  draft,
  isOutdated = false,
  onUpdate,
  onDelete,
  onAsk,
  onEditingChange,
}: LineCommentHandlers & { draft: PrDraftComment; isOutdated?: boolean }) {
  const [isEditing, setEditing] = useState(false)
  const { id, path, line, side, body } = draft
  if (isEditing) {
    return (
      <LineCommentForm
        label={t('Comment on line {line}', { line })}
        initial={body}
        submitLabel={t('Save')}
        onSubmit={(text) => {
          onUpdate(id, text)
          setEditing(false)
        }}
        onClose={() => setEditing(false)}
        onEditingChange={onEditingChange}
      />
    )
  }
  return (
    <Card
      label={t('Comment of your review')}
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
            <Button size="sm" variant="ghost" onPress={() => setEditing(true)}>
              <Pencil /> {t('Edit')}
            </Button>
          )}
          <Button size="sm" variant="ghost" onPress={() => onDelete(id)}>
            <Trash2 /> {t('Delete')}
          </Button>
        </>
      }
    >
      <EditableCommentBody body={body} />
    </Card>
  )
}

/**
 * Under the line that was pointed at. Newer changes wait until it closes, so the line belongs to the commit at which it was
 * opened, unless a newer one left the file alone.
 */
export function NewLineCommentForm({
  place,
  headSha,
  patch,
  onSubmit,
}: {
  place: NewCommentPlace
  headSha: string
  patch: string | undefined
  onSubmit: (text: string, headSha: string) => void
}) {
  const { lineNumber, onClose, onEditingChange } = place
  const [opened] = useState({ headSha, patch })
  return (
    <LineCommentForm
      label={t('Comment on line {line}', { line: lineNumber })}
      placeholder={t('It is sent with your review.')}
      submitLabel={t('Add to review')}
      onSubmit={(text) => {
        onSubmit(text, opened.patch === patch ? headSha : opened.headSha)
        onClose()
      }}
      onClose={onClose}
      onEditingChange={onEditingChange}
    />
  )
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

const Card = ({ label, heading, place, actions, children }: CardProps) => (
  <article
    aria-label={label}
    className="flex flex-col gap-2 rounded-md border border-border bg-content p-2.5"
  >
    <header className="flex min-w-0 items-center gap-1.5 text-xs text-muted">
      {heading}
      <span title={place} className="ms-auto truncate font-mono">
        {place}
      </span>
    </header>
    {children}
    {actions && <footer className="flex flex-wrap gap-1">{actions}</footer>}
  </article>
)
