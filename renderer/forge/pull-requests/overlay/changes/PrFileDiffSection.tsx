/*
 * Draws one changed file as a sticky header with a body, which holds the diff, a button to show a
 * large diff, or a note on why there is none. An intersection observer tracks whether the section
 * is near the viewport, and out of range it shrinks to an empty box. The height of that box is the
 * last measured height of the body or, before any measurement, an estimate from the line counts,
 * so that the scroll position moves little when the box is swapped for the content. An edit in
 * progress overrides the observer and keeps the diff mounted.
 */
import { Check, ChevronRight, MessageSquareQuote } from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import type { PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { DiffStatChip } from '../../../../frame/controls/DiffStatChip.tsx'
import { PathLabel } from '../../../../frame/controls/PathLabel.tsx'
import { memo } from '../../../../frame/text/memo.ts'
import { t } from '../../../../frame/text/t.ts'
import { useCompactLayout } from '../../../../runtime/values/viewport.ts'
import type { DiffLayout } from '../../../../git/diff/DiffLinesView.tsx'
import type { PrViewedState } from '../../scope/viewedState.ts'
import type { PrDraftComment } from '../review/usePrDraftCommentStore.ts'
import type { ChangedFileEntry } from './changedFiles.ts'
import { FileChangeKindIcon } from './FileChangeKindIcon.tsx'
import { hideWhitespaceInPatch } from './hideWhitespace.ts'
import { ReviewThreadCard } from './lineCommentCards.tsx'
import { PrFileDiff } from './PrFileDiff.tsx'

/**
 * `mode` and `wrap` are handed down to the diff view, whereas `hideWhitespace` takes effect in the
 * section, which rewrites the patch before passing it on.
 */
export type DiffViewOptions = { mode: DiffLayout; wrap: boolean; hideWhitespace: boolean }

/** Where the user's own comments are stored. Without `headSha`, the user can't comment on lines. */
export type ReviewPlace = { draftKey: string; headSha: string | undefined; commentsEnabled: boolean }

type Props = ReviewPlace & {
  entry: ChangedFileEntry
  options: DiffViewOptions
  isCollapsed: boolean
  /**
   * Receives the state at the time of the click, not the wanted one: expanding a collapsed file
   * passes `true`.
   */
  onToggleCollapsed: (path: string, isCollapsed: boolean) => void
  /**
   * Only matters for entries marked as `large`; other diffs are shown without a request.
   */
  isLoaded: boolean
  onLoad: (path: string) => void
  viewState: PrViewedState
  /**
   * If undefined, the header has no button for marking the file as viewed.
   */
  onToggleViewed: ((path: string) => void) | undefined
  viewedDisabled: boolean
  viewedLabel: string
  threads: readonly PrReviewThread[]
  drafts: readonly PrDraftComment[]
  scrollRoot: HTMLElement
  registerElement: (path: string, element: HTMLElement | null) => void
  onBuilt: (path: string) => void
}

/** How far outside of the viewport a diff is rendered. */
const NEAR_PX = 1200

/**
 * One changed file. Pass stable props. Its diff is only rendered near the viewport, since hundreds of them
 * would need gigabytes.
 */
export const PrFileDiffSection = memo(function PrFileDiffSection(props: Props) {
  const { entry, options, isCollapsed, scrollRoot, registerElement } = props
  const { path } = entry.file
  const section = useRef<HTMLElement>(null)
  const body = useRef<HTMLDivElement>(null)
  // Without `IntersectionObserver`, nothing would ever set this to true, so the section starts as
  // near and stays drawn.
  const [isNear, setNear] = useState(typeof IntersectionObserver === 'undefined')
  const [isEditing, setEditing] = useState(false)
  const [keptHeight, setKeptHeight] = useState<number>()

  useEffect(() => {
    const element = section.current!
    registerElement(path, element)
    return () => registerElement(path, null)
  }, [path, registerElement])
  useEffect(() => {
    if (typeof IntersectionObserver === 'undefined') return undefined
    const observer = new IntersectionObserver(
      (seen) => {
        // One callback can deliver several changes for the element, and the last one is the
        // current state.
        const isNearNow = seen.at(-1)!.isIntersecting
        // The updater runs before React commits the empty box, so the body can still be measured.
        // `||` also skips a height of 0, so a collapsed body doesn't erase the height measured
        // earlier.
        if (!isNearNow) setKeptHeight((held) => body.current?.offsetHeight || held)
        setNear(isNearNow)
      },
      { root: scrollRoot, rootMargin: `${NEAR_PX}px 0px` },
    )
    observer.observe(section.current!)
    return () => observer.disconnect()
  }, [scrollRoot])

  // Large means at least 1000 changed lines: 600 added and 400 removed lines wait for `onLoad`,
  // 999 in total don't.
  const isShown = !isCollapsed && (!entry.large || props.isLoaded)
  // Unmounting the diff would also remove the form that the user is typing in, so editing counts
  // as being near.
  const isDrawn = isNear || isEditing
  // Matching lines is costly, so the patch is only rewritten while its diff is on display. When
  // this is undefined, the original patch is used and no lines count as hidden.
  const rewrite = useMemo(
    () =>
      options.hideWhitespace && isShown && isDrawn && entry.patch !== undefined
        ? hideWhitespaceInPatch(entry.patch)
        : undefined,
    [options.hideWhitespace, isShown, isDrawn, entry.patch],
  )
  const [isBuilt, setBuilt] = useState(false)
  // A patch can exist without hunks, for example for a pure rename or a change of permissions.
  // Those get a note instead of a diff.
  const hasDiff = isShown && entry.patch !== undefined && hasHunks(entry.patch) && !rewrite?.whitespaceOnly
  // The height is reserved only until the diff is built. After that, the body takes its natural
  // height and may be smaller than the estimate.
  const placeholderHeight =
    hasDiff && !(isDrawn && isBuilt) ? (keptHeight ?? estimatedHeight(entry)) : undefined

  // Both returns below render a `section` in the same position, so React keeps the DOM element.
  // The observer and the registered element therefore stay valid when the box becomes the full
  // section.
  const frame = { ref: section, 'data-diff-path': path, className: 'border-b border-border' }
  // Render an empty box for a file that is out of sight. Hundreds of headers would take longer than the
  // visible diffs.
  if (!isDrawn) {
    // The added pixel is for the bottom border. A collapsed file has only its header, and a file
    // without a diff gets the height of a note.
    const height = isCollapsed ? 0 : (placeholderHeight ?? NOTE_HEIGHT)
    return (
      <section
        {...frame}
        aria-label={path}
        style={{ height: `calc(var(--toolbar-height) + ${height + 1}px)` }}
      />
    )
  }

  let content: ReactNode = null
  if (isCollapsed) content = null
  else if (!isShown) {
    content = (
      <Note>
        {t('This diff is large: {count, number} changed lines.', {
          count: entry.file.additions + entry.file.deletions,
        })}
        <Button size="sm" variant="secondary" onPress={() => props.onLoad(path)}>
          {t('Show diff')}
        </Button>
      </Note>
    )
  } else if (!hasDiff) {
    // With no lines to attach them to, the threads are listed below the note, so they remain
    // readable.
    content = (
      <>
        <Note>{whyNoDiff(entry, rewrite?.whitespaceOnly)}</Note>
        {props.threads.length > 0 && (
          <div className="flex flex-col gap-2 p-2">
            {props.threads.map((thread) => (
              <ReviewThreadCard key={thread.id} thread={thread} />
            ))}
          </div>
        )}
      </>
    )
  } else {
    content = (
      <PrFileDiff
        entry={entry}
        patch={rewrite?.patch ?? entry.patch!}
        options={options}
        threads={props.threads}
        drafts={props.drafts}
        draftKey={props.draftKey}
        headSha={props.headSha}
        // Comments are disabled while new commits are loaded or the host is unreachable, but that must not
        // close a form that is already open.
        commentsEnabled={props.commentsEnabled || isEditing}
        onEditingChange={setEditing}
        onBuiltChange={setBuilt}
        onBuilt={props.onBuilt}
      />
    )
  }

  // The header counts threads only while the body doesn't show them, that is, when the file is
  // collapsed or its large diff isn't loaded.
  return (
    <section {...frame} aria-label={path}>
      <Header
        {...props}
        hiddenLines={rewrite?.hiddenLines ?? 0}
        hiddenThreads={isShown ? 0 : props.threads.length}
      />
      <div ref={body} className="isolate overflow-clip" style={{ minHeight: placeholderHeight }}>
        {content}
      </div>
    </section>
  )
})

function Header({
  entry,
  isCollapsed,
  onToggleCollapsed,
  viewState,
  onToggleViewed,
  viewedDisabled,
  viewedLabel,
  hiddenLines,
  hiddenThreads,
}: Props & { hiddenLines: number; hiddenThreads: number }) {
  const { path, additions, deletions } = entry.file
  // The state `changed` counts as not viewed: the badge appears and the button offers to mark the
  // file again.
  const isViewed = viewState === 'viewed'
  // On a phone, the label "Mark as viewed" would leave no room for the file's name.
  const isCompact = useCompactLayout()
  // The two buttons are siblings because HTML doesn't allow a button inside a button.
  return (
    <div className="sticky top-0 z-2 flex h-toolbar items-center gap-1 bg-content pe-2">
      <button
        type="button"
        aria-expanded={!isCollapsed}
        className="flex h-full min-w-0 flex-1 items-center gap-2 ps-3 text-start text-sm -outline-offset-2 outline-focus focus-visible:outline-2"
        onClick={() => onToggleCollapsed(path, isCollapsed)}
      >
        <ChevronRight
          aria-hidden
          className={`size-3.5 shrink-0 text-muted ${isCollapsed ? '' : 'rotate-90'}`}
        />
        <FileChangeKindIcon kind={entry.kind} />
        <span data-diff-file-name className="flex min-w-0">
          <PathLabel path={path} basenameClassName="font-medium" />
        </span>
        {viewState === 'changed' && <ChangedBadge />}
        <span className="flex-1" />
        {hiddenThreads > 0 && (
          <span
            title={t('{count, plural, one {# review thread} other {# review threads}}', {
              count: hiddenThreads,
            })}
            className="flex shrink-0 items-center gap-1 text-xs text-muted tabular-nums"
          >
            <MessageSquareQuote aria-hidden className="size-3.5" />
            {hiddenThreads}
          </span>
        )}
        {hiddenLines > 0 && (
          <span className="shrink-0 text-xs text-muted">
            {t('{count, plural, one {# line hidden} other {# lines hidden}}', { count: hiddenLines })}
          </span>
        )}
        <DiffStatChip insertions={additions} deletions={deletions} />
      </button>
      {onToggleViewed && (
        <Button
          size="sm"
          variant="ghost"
          isIconOnly={isCompact}
          aria-pressed={isViewed}
          aria-label={isViewed ? viewedLabel : t('Mark as viewed')}
          isDisabled={viewedDisabled}
          className={isViewed ? 'text-success' : 'text-muted'}
          onPress={() => onToggleViewed(path)}
        >
          <Check />
          {!isCompact && (isViewed ? t('Viewed') : t('Mark as viewed'))}
        </Button>
      )}
    </div>
  )
}

export const ChangedBadge = () => (
  <span
    title={t('Changed since you viewed it')}
    className="shrink-0 rounded-sm bg-warning/15 px-1 text-2xs font-medium text-warning"
  >
    {t('Changed')}
  </span>
)

const Note = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-3 px-3 py-3 text-xs text-muted">{children}</div>
)

/**
 * The order matters. A patch with only white space changes does have hunks, so it must be
 * recognized before the reasons that assume there are none. An added file that gets this far has
 * no hunks, hence no content. Binary files and patches that aren't loaded end up at the last line.
 */
function whyNoDiff({ kind, patch }: ChangedFileEntry, isWhitespaceOnly = false): string {
  if (isWhitespaceOnly) return t('Only whitespace changed.')
  if (kind === 'renamed' && patch !== undefined) return t('Renamed without changes.')
  if (kind === 'added' || kind === 'deleted') return t('This file is empty.')
  if (patch && /^old mode /m.test(patch)) return t('Only the permissions of this file changed.')
  return t('There is no text to compare.')
}

/**
 * Lines of file content begin with a space, `+` or `-` in a patch, so source text that starts with
 * `@@` isn't mistaken for a hunk.
 */
const hasHunks = (patch: string) => /^@@ /m.test(patch)

/**
 * Heights are in pixels. The cap of 2000 is reached at 94 changed lines, since 20 * (94 + 6) =
 * 2000.
 */
const LINE_HEIGHT = 20
const NOTE_HEIGHT = 44
const MAX_ESTIMATE = 2000
/** Unchanged lines around the changes of one hunk. */
const CONTEXT_LINES = 6

/**
 * With 10 added and 4 removed lines, the estimate is 20 * (14 + 6) = 400.
 */
const estimatedHeight = ({ file: { additions, deletions } }: ChangedFileEntry) =>
  Math.min(MAX_ESTIMATE, LINE_HEIGHT * (additions + deletions + CONTEXT_LINES))
