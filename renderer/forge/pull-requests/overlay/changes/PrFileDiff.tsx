/*
 * Shows the patch of one changed file together with its review threads, drafts and unfinished
 * comments. The patch goes through `useReviewDiff` to become a line model, while
 * `placeLineComments` splits the comments into those that belong to a line of the patch and those
 * that don't, which are listed above the diff. While a comment is being edited, the entry, patch
 * and head commit that comments are matched against stay frozen, and they catch up once editing
 * ends. The parent hears when a diff is built or goes away, and when editing starts or ends.
 */
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { FallbackBoundary } from '../../../../frame/controls/FallbackBoundary.tsx'
import { t } from '../../../../frame/text/t.ts'
import { DiffLinesView, type NewCommentPlace } from '../../../../git/diff/DiffLinesView.tsx'
import type { ReviewDiff } from '../../../../git/diff/buildReviewDiff.ts'
import { useReviewDiff } from '../../../../git/diff/useReviewDiff.ts'
import { useAskSession } from '../ask/askSession.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { useOpenComments, useOpenCommentStore } from '../review/useOpenCommentStore.ts'
import type { PrDraftComment } from '../review/usePrDraftCommentStore.ts'
import type { ChangedFileEntry } from './changedFiles.ts'
import {
  BeginComment,
  DraftCommentCard,
  LineCommentsBlock,
  type LineCommentHandlers,
  type LineQuestion,
  NewCommentForm,
  ReviewThreadCard,
} from './lineCommentCards.tsx'
import { diffLineSets, type LineComments, placeLineComments } from './placeLineComments.ts'
import type { DiffViewOptions, ReviewPlace } from './PrFileDiffSection.tsx'

type Props = ReviewPlace & {
  entry: ChangedFileEntry
  /** The patch to show, which may leave out changes in white space. */
  patch: string
  options: DiffViewOptions
  threads: readonly PrReviewThread[]
  drafts: readonly PrDraftComment[]
  onEditingChange: (isEditing: boolean) => void
  onBuiltChange: (isBuilt: boolean) => void
  onBuilt: (path: string) => void
}

/** The diff of one file with its comments. */
export function PrFileDiff(props: Props) {
  const { entry, patch, options, threads, drafts, draftKey, headSha, commentsEnabled } = props
  const { path } = entry.file
  // The patch is already in memory, so `load` only wraps it in a promise. The text itself is the
  // signature, so a new commit or a switch of the white space option changes the signature
  // whenever it changes the text.
  const diff = useReviewDiff({
    filePath: path,
    signature: patch,
    isWanted: true,
    load: () => Promise.resolve({ diff: patch }),
  })
  const model = diff.shown?.kind === 'lines' ? diff.shown.model : undefined

  // An effect event sees the latest props without being a dependency. With the callbacks as
  // dependencies, a parent that passes new functions would make the effect report `false` and
  // `true` again for the same diff.
  const report = useEffectEvent((isBuilt: boolean) => {
    props.onBuiltChange(isBuilt)
    if (isBuilt) props.onBuilt(path)
  })
  // When one built diff replaces another, the cleanup reports `false` before the new one reports
  // `true`. It also reports `false` on unmount, so the parent goes back to reserving a height.
  useEffect(() => {
    if (!diff.shown) return undefined
    report(true)
    return () => report(false)
  }, [diff.shown])

  // While the user writes a comment, `DiffLinesView` keeps showing the diff that it is about. Assign all
  // comments to the lines of that diff, even if there are newer commits.
  const [isEditing, setEditing] = useState(false)
  const [shown, setShown] = useState({ entry, patch, headSha })
  const isOld = shown.entry !== entry || shown.patch !== patch || shown.headSha !== headSha
  // Setting state during render makes React render again at once, before the outdated state
  // reaches the screen. `isOld` is false in that second pass, which ends the loop.
  if (!isEditing && isOld) setShown({ entry, patch, headSha })
  const { onEditingChange } = props
  // The state is needed twice: here it freezes `shown`, and in the parent it keeps the section
  // drawn after the user scrolls away.
  const handleEditingChange = useCallback(
    (isOpen: boolean) => {
      setEditing(isOpen)
      onEditingChange(isOpen)
    },
    [onEditingChange],
  )

  const allOpen = useOpenComments(draftKey)
  const { placed, unplacedThreads, unplacedDrafts, unplacedOpen } = useMemo(() => {
    // An open comment with the id of a draft is left out, because that draft is already passed on
    // in `drafts`.
    const isNew = (id: string) => drafts.every((draft) => draft.id !== id)
    const open = commentsEnabled ? allOpen.filter((one) => one.path === path && isNew(one.id)) : []
    // Reading `fingerprint` hashes the whole patch the first time, so it is skipped when there is
    // no open comment to compare it with.
    const fingerprint = open.length > 0 ? shown.entry.fingerprint : undefined
    const now = { headSha: shown.headSha, fingerprint }
    return placeLineComments(diffLineSets(shown.patch), threads, drafts, open, now)
  }, [shown, threads, drafts, allOpen, path, commentsEnabled])
  // The cleanup runs on unmount and when the key or path changes. It still holds the old values
  // then, so it acts on the file that is going away.
  useEffect(() => () => useOpenCommentStore.getState().endEmpty(draftKey, path), [draftKey, path])

  const handlers = useCommentHandlers(draftKey, entry, headSha)
  const renderComments = useCallback(
    (data: LineComments, onEditing: (isEditing: boolean) => void) => (
      <LineCommentsBlock {...handlers} data={data} onEditingChange={onEditing} />
    ),
    [handlers],
  )
  const renderNewComment = useCallback(
    ({ side, lineNumber: line, onClose }: NewCommentPlace) => (
      <BeginComment
        onClose={onClose}
        onBegin={() =>
          useOpenCommentStore.getState().begin(draftKey, {
            id: crypto.randomUUID(),
            path,
            side: side === 'old' ? 'LEFT' : 'RIGHT',
            line,
            headSha: shown.headSha!,
            fingerprint: shown.entry.fingerprint,
          })
        }
      />
    ),
    [draftKey, path, shown],
  )

  // `diff.shown` separates the two cases without a model: if it is set, the diff was built but has
  // no lines to show, and if not, it is still being prepared.
  return (
    <>
      {unplacedThreads.length + unplacedDrafts.length + unplacedOpen.length > 0 && (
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
              isOutdated={draft.headSha !== shown.headSha}
              {...handlers}
              onEditingChange={handleEditingChange}
            />
          ))}
          {unplacedOpen.map((comment) => (
            <NewCommentForm key={comment.id} comment={comment} {...handlers} />
          ))}
        </section>
      )}
      {model ? (
        <FallbackBoundary resetKey={model} fallback={<NoText />}>
          <DiffLinesView
            diffFile={model}
            // New and deleted files have only one side to show.
            layout={entry.kind === 'added' || entry.kind === 'deleted' ? 'unified' : options.mode}
            wrapLines={options.wrap}
            onEditingChange={handleEditingChange}
            renderNewComment={commentsEnabled && headSha ? renderNewComment : undefined}
            comments={placed}
            renderComments={renderComments}
          />
        </FallbackBoundary>
      ) : diff.shown ? (
        <NoText kind={diff.shown.kind} />
      ) : (
        <p role="status" className="appears-late px-3 py-3 text-xs text-muted">
          {t('Preparing the diff…')}
        </p>
      )}
    </>
  )
}

const NoText = ({ kind }: { kind?: ReviewDiff['kind'] }) => (
  <p className="px-3 py-3 text-xs text-muted">
    {kind === 'onlyLineEnds'
      ? t('Only the line endings of this file changed.')
      : t('There is no text to compare.')}
  </p>
)

/**
 * The result is memoized because `renderComments` depends on it and would otherwise change with
 * each render.
 */
function useCommentHandlers(
  draftKey: string,
  entry: ChangedFileEntry,
  headSha: string | undefined,
): Omit<LineCommentHandlers, 'onEditingChange'> {
  const session = useAskSession()
  const { readOnly } = usePrScope()
  // Without a session, with an unavailable one or in read-only mode, `send` is undefined, and so
  // is `onAsk`.
  const send = session?.available && !readOnly ? session.send : undefined
  return useMemo(() => {
    // The question carries the full `entry.patch`, even if the screen shows the patch without
    // white space changes.
    const ask = (question: LineQuestion) =>
      void send?.(t('What does this comment mean, and is it right?'), lineMaterial(question, entry.patch))
    // The fingerprint is wrapped in a function so that the hash is only computed when a handler
    // asks for it.
    return { draftKey, headSha, fingerprintNow: () => entry.fingerprint, onAsk: send && ask }
  }, [draftKey, entry, headSha, send])
}

function lineMaterial({ path, line, side, text }: LineQuestion, patch = ''): string {
  const version = side === 'LEFT' ? 'before' : 'after'
  return `${path}, line ${line} (${version} the change)\n\nComment:\n${text}\n\nDiff of the file:\n${patch}`
}
