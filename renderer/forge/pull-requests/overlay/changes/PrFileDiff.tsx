import { useCallback, useEffect, useEffectEvent, useMemo } from 'react'
import type { PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { FallbackBoundary } from '../../../../frame/controls/FallbackBoundary.tsx'
import { t } from '../../../../frame/text/t.ts'
import { DiffLinesView, type NewCommentPlace } from '../../../../git/diff/DiffLinesView.tsx'
import { useReviewDiff } from '../../../../git/diff/useReviewDiff.ts'
import { useAskSession } from '../ask/askSession.ts'
import { type PrDraftComment, usePrDraftCommentStore } from '../review/usePrDraftCommentStore.ts'
import type { ChangedFileEntry } from './changedFiles.ts'
import {
  DraftCommentCard,
  LineCommentsBlock,
  type LineCommentHandlers,
  type LineQuestion,
  NewLineCommentForm,
  ReviewThreadCard,
} from './lineCommentCards.tsx'
import { diffLineSets, type LineComments, placeLineComments } from './placeLineComments.ts'
import type { DiffViewOptions, ReviewPlace } from './PrFileDiffSection.tsx'

type Props = ReviewPlace & {
  entry: ChangedFileEntry
  /** As it is shown. */
  patch: string
  options: DiffViewOptions
  threads: readonly PrReviewThread[]
  drafts: readonly PrDraftComment[]
  onEditingChange: (isEditing: boolean) => void
  onBuiltChange: (isBuilt: boolean) => void
  onBuilt: (path: string) => void
}

/** The lines of one file with all that is said about them. */
export function PrFileDiff(props: Props) {
  const { entry, patch, options, threads, drafts, draftKey, headSha, commentsEnabled } = props
  const { path } = entry.file
  const diff = useReviewDiff({
    filePath: path,
    signature: patch,
    isWanted: true,
    load: () => Promise.resolve({ diff: patch }),
  })
  const model = diff.shown?.kind === 'lines' ? diff.shown.model : undefined

  const report = useEffectEvent((isBuilt: boolean) => {
    props.onBuiltChange(isBuilt)
    if (isBuilt) props.onBuilt(path)
  })
  useEffect(() => {
    if (!diff.shown) return undefined
    report(true)
    return () => report(false)
  }, [diff.shown])

  const { placed, unplacedThreads, unplacedDrafts } = useMemo(
    () => placeLineComments(diffLineSets(patch), threads, drafts, headSha),
    [patch, threads, drafts, headSha],
  )
  const handlers = useCommentHandlers(draftKey, entry)
  const renderComments = useCallback(
    (data: LineComments, onEditingChange: (isEditing: boolean) => void) => (
      <LineCommentsBlock {...handlers} data={data} onEditingChange={onEditingChange} />
    ),
    [handlers],
  )
  const renderNewComment = useCallback(
    (place: NewCommentPlace) => (
      <NewLineCommentForm
        place={place}
        headSha={headSha!}
        patch={entry.patch}
        onSubmit={(body, writtenOn) =>
          usePrDraftCommentStore.getState().add(draftKey, {
            path,
            side: place.side === 'old' ? 'LEFT' : 'RIGHT',
            line: place.lineNumber,
            body,
            headSha: writtenOn,
          })
        }
      />
    ),
    [draftKey, path, headSha, entry.patch],
  )

  return (
    <>
      {unplacedThreads.length + unplacedDrafts.length > 0 && (
        <section
          aria-label={t('Comments outside the shown lines')}
          className="flex flex-col gap-2 border-b border-border p-2"
        >
          <h3 className="text-xs text-muted">{t('Comments outside the shown lines')}</h3>
          {unplacedThreads.map((thread) => (
            <ReviewThreadCard key={thread.id} thread={thread} onAsk={handlers.onAsk} />
          ))}
          {unplacedDrafts.map((draft) => (
            <DraftCommentCard
              key={draft.id}
              draft={draft}
              isOutdated={draft.headSha !== headSha}
              {...handlers}
              onEditingChange={props.onEditingChange}
            />
          ))}
        </section>
      )}
      {model ? (
        <FallbackBoundary resetKey={model} fallback={<NoText />}>
          <DiffLinesView
            diffFile={model}
            // A new or deleted file has no other side to show.
            layout={entry.kind === 'added' || entry.kind === 'deleted' ? 'unified' : options.mode}
            wrapLines={options.wrap}
            onEditingChange={props.onEditingChange}
            renderNewComment={commentsEnabled && headSha ? renderNewComment : undefined}
            comments={placed}
            renderComments={renderComments}
          />
        </FallbackBoundary>
      ) : diff.shown ? (
        <NoText />
      ) : (
        <p role="status" className="appears-late px-3 py-3 text-xs text-muted">
          {t('Preparing the diff…')}
        </p>
      )}
    </>
  )
}

const NoText = () => <p className="px-3 py-3 text-xs text-muted">{t('There is no text to compare.')}</p>

function useCommentHandlers(
  draftKey: string,
  { patch }: ChangedFileEntry,
): Omit<LineCommentHandlers, 'onEditingChange'> {
  const session = useAskSession()
  const send = session?.available ? session.send : undefined
  return useMemo(() => {
    const { update, removeMany } = usePrDraftCommentStore.getState()
    const ask = (question: LineQuestion) =>
      void send?.(t('What does this comment mean, and is it right?'), lineMaterial(question, patch))
    return {
      onUpdate: (id, body) => update(draftKey, id, body),
      onDelete: (id) => removeMany(draftKey, [id]),
      onAsk: send && ask,
    }
  }, [draftKey, patch, send])
}

function lineMaterial({ path, line, side, text }: LineQuestion, patch = ''): string {
  const version = side === 'LEFT' ? 'before' : 'after'
  return `${path}, line ${line} (${version} the change)\n\nComment:\n${text}\n\nDiff of the file:\n${patch}`
}
