/*
 * Draws one file of the diff list as a collapsible section and decides how much of it exists in
 * the DOM. An observer on the list's scroller tells whether the section is near, and together with
 * the collapsed and editing states this decides whether the diff is loaded and rendered. When a
 * section moves away, its measured height is kept, so that the empty box replacing it doesn't
 * shift the scroll position. The preview at the end is also used by the view of a single file.
 */
import { ChevronRight } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { DiffStatChip } from '../../frame/controls/DiffStatChip.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { isTooLarge } from '../diff/diffLimits.ts'
import { FileDiff } from '../diff/FileDiff.tsx'
import { useReviewDiff } from '../diff/useReviewDiff.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import {
  diffPreviewLines,
  estimatedHeight,
  type GitDiffEntry,
  layoutOfEntry,
  REVEAL_DIFF_EVENT,
} from './diffEntries.ts'
import { useFileContents } from './useFileContents.ts'

/**
 * Added above and below the visible area, so a section starts to render up to 600 pixels before it
 * scrolls into view.
 */
const NEAR_PX = 600

type Props = {
  target: ReviewTarget
  entry: GitDiffEntry
  layout: DiffLayout
  scroller: HTMLElement
  /** Whether this is the first file. It is rendered immediately, before anything is measured. */
  isFirst: boolean
  /** Whether this file's diff may still come, because it is being read. */
  isAwaited: boolean
}

/**
 * One file in the list of all diffs. Its diff is rendered only near the viewport. Elsewhere the section keeps
 * its height.
 */
export const GitDiffFileSection = memo(function GitDiffFileSection({
  target,
  entry,
  layout,
  scroller,
  isFirst,
  isAwaited,
}: Props) {
  const { file, rawDiff } = entry
  const { path: filePath, staged } = file
  const section = useRef<HTMLElement>(null)
  const body = useRef<HTMLDivElement>(null)
  const [isCollapsed, setCollapsed] = useState(false)
  const [isNear, setNear] = useState(isFirst)
  const [isEditing, setEditing] = useState(false)
  const [height, setHeight] = useState<number>()
  // Editing overrides the other two conditions, so the editor isn't unmounted when its section is
  // scrolled away or collapsed.
  const isActive = (isNear && !isCollapsed) || isEditing

  useEffect(() => {
    // Both returns below render a `section` with the same ref, so React keeps one element and this
    // observer stays attached when the content is swapped for the empty box.
    const element = section.current!
    const observer = new IntersectionObserver(
      (seen) => {
        // Several changes may be delivered in one call. The last one is the current state.
        const isNearNow = seen.at(-1)!.isIntersecting
        // Measure while the diff is still in the DOM, before `setNear` removes it. A collapsed
        // body has an `offsetHeight` of 0, in which case `||` keeps the earlier height.
        if (!isNearNow && body.current?.hasChildNodes())
          setHeight((held) => body.current?.offsetHeight || held)
        setNear(isNearNow)
      },
      { root: scroller, rootMargin: `${NEAR_PX}px 0px` },
    )
    const reveal = () => {
      setCollapsed(false)
      setNear(true)
    }
    // The observer reports once soon after this call, even without scrolling, and so corrects the
    // initial value of `isNear`.
    observer.observe(element)
    element.addEventListener(REVEAL_DIFF_EVENT, reveal)
    return () => {
      observer.disconnect()
      element.removeEventListener(REVEAL_DIFF_EVENT, reveal)
    }
  }, [scroller])

  const isShown = isActive && !isTooLarge(file)
  // While the diff is awaited, the file's contents are already being read. Once the diff is there,
  // `isWanted` becomes true and `load` takes that read over instead of starting another.
  const takeContents = useFileContents(target, file, { isShown, readsAhead: isShown && isAwaited })
  const diff = useReviewDiff({
    filePath,
    signature: rawDiff ?? '',
    isWanted: isShown && !isAwaited,
    // The diff text is already known, so only the contents are waited for. If reading them failed,
    // `takeContents` gives undefined, and spreading that adds nothing.
    load: async () => ({ diff: rawDiff ?? '', ...(await takeContents()) }),
  })
  const hasOwnHeight = isTooLarge(file) || (isActive && diff.shown !== undefined)
  // A measured height wins over the estimate. For one hunk header and 10 lines the estimate is 11
  // × 20 = 220 pixels. The empty box then adds the toolbar height and one pixel for the bottom
  // border.
  const bodyHeight = hasOwnHeight ? undefined : (height ?? estimatedHeight(entry))
  const frame = { ref: section, 'data-diff-key': entry.key, className: 'border-b border-border' }

  // Render only an empty box for a file out of sight. Hundreds of headers would take longer than the visible
  // diffs.
  if (!isNear && !isEditing && !isCollapsed && bodyHeight !== undefined)
    return <section {...frame} style={{ height: `calc(var(--toolbar-height) + ${bodyHeight + 1}px)` }} />
  return (
    <section {...frame}>
      <button
        type="button"
        aria-expanded={!isCollapsed}
        className="sticky top-0 z-2 flex h-toolbar w-full items-center gap-2 bg-content px-3 text-start text-sm -outline-offset-2 outline-focus focus-visible:outline-2"
        onClick={() => setCollapsed(!isCollapsed)}
      >
        <ChevronRight className={`size-3.5 shrink-0 text-muted ${isCollapsed ? '' : 'rotate-90'}`} />
        {file.oldPath && <span className="truncate text-muted">{`${file.oldPath} →`}</span>}
        <span data-diff-file-name className="truncate font-medium">
          {filePath}
        </span>
        <span className={`me-auto shrink-0 text-xs ${staged ? 'text-success' : 'text-warning'}`}>
          {staged ? t('Staged') : file.status === 'U' ? t('Conflict') : t('Not staged')}
        </span>
        <DiffStatChip insertions={file.insertions} deletions={file.deletions} />
      </button>
      <div ref={body} hidden={isCollapsed} className="isolate overflow-clip" style={{ height: bodyHeight }}>
        {(isActive || isTooLarge(file)) && (
          <FileDiff
            target={target}
            file={file}
            diff={diff}
            layout={layoutOfEntry(entry, layout)}
            preview={<GitDiffPreview entry={entry} />}
            onEditingChange={setEditing}
          />
        )}
      </div>
    </section>
  )
})

export function GitDiffPreview({ entry }: { entry: GitDiffEntry }) {
  // This is an empty string if the diff is missing or has no hunk, and then nothing is rendered.
  const text = diffPreviewLines(entry.rawDiff)
  return text && <pre className="overflow-hidden px-3 font-mono text-xs">{text}</pre>
}
