/*
 * Renders one timeline entry as a list item with an icon, an author, a sentence and a time. The
 * entry's type decides these parts, which go to a shared row layout. Buttons work through the
 * overlay navigation: a commit opens the changes tab with that commit as the scope, a review or
 * comment opens the summary, and a thread opens its file at the commented line. Bodies appear as
 * excerpts whose conversion to plain text is loaded on demand.
 */
import { GitCommitVertical, type LucideIcon, MessageSquare } from 'lucide-react'
import { type ReactNode, Suspense, useMemo } from 'react'
import type { PrAuthor } from '../../../../contracts/records/git/pullRequest.ts'
import { createDeferredComponent } from '../../../../shell/deferred/createDeferredComponent.tsx'
import { RelativeTime } from '../../../../frame/controls/RelativeTime.tsx'
import { rich } from '../../../../frame/text/rich.ts'
import { t } from '../../../../frame/text/t.ts'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'
import { DiffSideBadge, PrReviewStateBadge, reviewLook } from '../../parts/reviewState.tsx'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { EVENT_LOOKS, eventSentence } from './eventText.tsx'
import type { PrTimelineEntry } from './timelineEntries.ts'

/**
 * The login can be missing, for example for a commit whose author has none, so the sentence then
 * says “Somebody”.
 */
const name = (login: string | undefined) => (
  <b className="font-medium text-foreground">{login ?? t('Somebody')}</b>
)

/** One entry of the timeline. Entries other than events link to the full text or change. */
export function PrTimelineEntryRow({ entry }: { entry: PrTimelineEntry }) {
  const { setTab, setCommitScope, openFile } = usePrOverlayNavigation()
  const muted = 'text-muted'
  // Events have no button below them. `eventSentence` can return nothing, in which case the row
  // still shows its icon and any author and valid time.
  if (entry.type === 'event') {
    const { event } = entry
    return (
      <Row
        entry={entry}
        look={EVENT_LOOKS[event.kind]}
        author={event.actor}
        sentence={eventSentence(event)}
      />
    )
  }
  if (entry.type === 'commit') {
    const { oid, abbreviatedOid, messageHeadline, author } = entry.commit
    // Keeps the first line only: `Fix oven\nMore` gives `Fix oven`. An empty headline gives an
    // empty title, and the commit id remains to click on.
    const [title = ''] = messageHeadline.split('\n')
    return (
      <Row
        entry={entry}
        look={{ Icon: GitCommitVertical, tone: muted }}
        author={author}
        sentence={rich('{author} committed', { author: name(author?.login) })}
      >
        <button
          type="button"
          className="flex max-w-full min-w-0 items-baseline gap-2 text-left text-sm hover:underline"
          onClick={() => {
            setCommitScope(oid)
            setTab('changes')
          }}
        >
          <span className="truncate">{title}</span>
          <span className="shrink-0 font-mono text-xs text-muted">{abbreviatedOid || oid.slice(0, 7)}</span>
        </button>
      </Row>
    )
  }
  // Also used for threads without a path, because there is no file to open for them.
  const showSummary = () => setTab('summary')
  if (entry.type === 'review') {
    const { author, state, body } = entry.review
    return (
      <Row
        entry={entry}
        look={reviewLook(state)}
        author={author}
        sentence={rich('{author} reviewed', { author: name(author.login) })}
        marks={<PrReviewStateBadge state={state} />}
      >
        <Excerpt body={body} label={t('Review by {login}', { login: author.login })} onPress={showSummary} />
      </Row>
    )
  }
  if (entry.type === 'comment') {
    const { author, body } = entry.comment
    return (
      <Row
        entry={entry}
        look={{ Icon: MessageSquare, tone: muted }}
        author={author}
        sentence={rich('{author} commented', { author: name(author.login) })}
      >
        <Excerpt body={body} label={t('Comment by {login}', { login: author.login })} onPress={showSummary} />
      </Row>
    )
  }
  // Only threads are left here, since each branch above returns. The first comment supplies the
  // author and the text. If the path is empty, the sentence names no place, the side badge is left
  // out and the button leads to the summary.
  const { thread, first } = entry
  const { path, line, side } = thread
  const place = line === undefined ? path : `${path}:${line}`
  const author = name(first.author.login)
  return (
    <Row
      entry={entry}
      look={{ Icon: MessageSquare, tone: muted }}
      author={first.author}
      sentence={
        path
          ? rich('{author} commented on {place}', {
              author,
              place: <span className="font-mono text-xs break-all">{place}</span>,
            })
          : rich('{author} started a review thread', { author })
      }
      marks={
        <>
          {path && <DiffSideBadge side={side} />}
          {thread.isResolved && <span className="text-success">{t('Resolved')}</span>}
          {thread.isOutdated && <span>{t('Outdated')}</span>}
        </>
      }
    >
      <Excerpt
        body={first.body}
        label={path ? t('Open {place}', { place }) : t('Open thread')}
        onPress={path ? () => openFile(path, line, side) : showSummary}
      />
    </Row>
  )
}

/**
 * `marks` appear between the sentence and the time, and `children` below both.
 */
type RowProps = {
  entry: PrTimelineEntry
  look: { Icon: LucideIcon; tone: string }
  author: PrAuthor | undefined
  sentence: ReactNode
  marks?: ReactNode
  children?: ReactNode
}

/**
 * The icon has its own background and a z-index, so it covers the vertical line that the list
 * draws behind its rows. The time is left out if the date couldn't be parsed, and the avatar if
 * there is no author.
 */
function Row({ entry, look: { Icon, tone }, author, sentence, marks, children }: RowProps) {
  return (
    <li data-timeline-type={entry.type} className="flex gap-3">
      <span
        aria-hidden
        className={`z-1 grid size-6 shrink-0 place-items-center rounded-full border border-border bg-content ${tone}`}
      >
        <Icon className="size-3.5" />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <p className="text-sm/6 text-muted">
          {author && (
            <span className="mr-1.5 inline-flex align-middle">
              <PrAuthorAvatar author={author} size="xs" />
            </span>
          )}
          {sentence}
          <span className="ml-1.5 inline-flex items-center gap-1.5 align-middle text-xs">
            {marks}
            {!Number.isNaN(entry.time) && <RelativeTime iso={entry.at} />}
          </span>
        </p>
        {children}
      </div>
    </li>
  )
}

/** Shows plain text instead of Markdown, because links don't work inside a button. */
function Excerpt({ body, label, onPress }: { body: string; label: string; onPress: () => void }) {
  // A blank body gets no button, so a review that only sets a state shows just its sentence.
  const text = body.trim()
  if (!text) return null
  return (
    <button
      type="button"
      className="line-clamp-4 w-full rounded-md bg-content-fill px-3 py-2 text-left text-sm wrap-anywhere whitespace-pre-line text-muted outline-focus hover:text-foreground focus-visible:outline-2"
      onClick={onPress}
    >
      <span className="sr-only">{label}: </span>
      <Suspense fallback={text.slice(0, EXCERPT_LENGTH)}>
        <ExcerptText body={text} />
      </Suspense>
    </button>
  )
}

/**
 * Limits both the fallback and the converted text, counted in UTF-16 units. The four-line clamp of
 * the button can hide text sooner.
 */
const EXCERPT_LENGTH = 280

/**
 * The cut comes after the conversion, so Markdown syntax and link targets don't use up the limit.
 * A text of 280 stays whole; one of 300 is cut to 280, loses any spaces at its end and gets an
 * ellipsis. The conversion is memoized because it parses the whole body, not just the part shown.
 */
const ExcerptText = createDeferredComponent(async () => {
  const { readableText } = await import('./readableText.ts')
  return function ExcerptText({ body }: { body: string }) {
    const text = useMemo(() => readableText(body), [body])
    return text.length > EXCERPT_LENGTH ? `${text.slice(0, EXCERPT_LENGTH).trimEnd()}…` : text
  }
})
