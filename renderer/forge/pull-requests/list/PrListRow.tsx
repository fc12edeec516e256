/*
 * Draws one pull request of the list as a single button that hands its entry back to the caller.
 * The row keeps no state: selection and the repository name are decided by the list, because both
 * depend on more than this entry. Its text is cut to fit, so a tooltip repeats the number and the
 * full title.
 */
import { RelativeTime } from '../../../frame/controls/RelativeTime.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { ChangeCounts } from '../parts/ChangeCounts.tsx'
import { PrAuthorAvatar } from '../parts/PrAuthorAvatar.tsx'
import { PrChecksIcon, PrReviewIcon, PrStateIcon } from '../parts/PrIcons.tsx'
import { PrLabelChip } from '../parts/PrLabelChip.tsx'
import type { PrListEntry } from './filterPullRequests.ts'

type Props = {
  entry: PrListEntry
  /**
   * Changes the background and text colour and sets `aria-current`, so the selection isn't
   * conveyed by colour alone.
   */
  selected: boolean
  /** Whether the list has pull requests of several repositories. */
  showRepository: boolean
  /**
   * Gets the whole entry rather than a key, so the caller also knows the project through which it
   * was loaded.
   */
  onOpen: (entry: PrListEntry) => void
}

export function PrListRow({ entry, selected, showRepository, onOpen }: Props) {
  // Labels and author can be missing. The empty default lets the label line disappear without a
  // separate check, and the author is left out along with its separator dot.
  const { pr, author, repository, labels = [], reviewRequested, additions, deletions } = entry.summary
  // Muted text has too little contrast on a selected row.
  const quiet = selected ? 'text-foreground/80' : 'text-muted'
  // `content-visibility: auto` lets the browser skip the contents of rows outside the view, which
  // keeps long lists cheap. Until a row has been drawn once it counts as 3.25rem high, and after
  // that its last real height is used, so the scrollbar stays steady. `aria-current` becomes
  // undefined rather than false to leave the attribute out.
  return (
    <Tooltip content={`#${pr.number} ${pr.title}`} placement="right" delay={500}>
      <button
        type="button"
        aria-current={selected || undefined}
        onClick={() => onOpen(entry)}
        className={`flex w-full min-w-0 items-start gap-2 rounded-md px-2 py-1.5 text-left outline-focus [contain-intrinsic-height:auto_3.25rem] [content-visibility:auto] focus-visible:outline-2 ${selected ? 'bg-row-active' : 'hover:bg-row-hover'}`}
      >
        <PrStateIcon entry={pr} className="mt-0.5 size-4" />
        <span className="flex min-w-0 flex-1 flex-col gap-0.5">
          <span className="flex items-baseline gap-2 text-sm">
            <span className="min-w-0 flex-1 truncate">{pr.title}</span>
            <RelativeTime iso={pr.updatedAt} className={`shrink-0 text-xs ${quiet}`} />
          </span>
          <span className={`flex min-w-0 flex-wrap items-center gap-x-1.5 text-xs ${quiet}`}>
            {/* The change counts wrap onto their own line in a narrow list, to leave room for the names. */}
            <span className="flex min-w-0 grow basis-36 items-center gap-1.5">
              {author && (
                <>
                  <PrAuthorAvatar author={author} size="xs" />
                  <span className="truncate">{author.login}</span>
                  <span aria-hidden>·</span>
                </>
              )}
              <span className="shrink-0 tabular-nums">#{pr.number}</span>
              {showRepository && (
                <>
                  <span aria-hidden>·</span>
                  <span className="min-w-8 truncate">{repository}</span>
                </>
              )}
            </span>
            <ChangeCounts additions={additions} deletions={deletions} />
            <span className="flex shrink-0 items-center gap-1">
              <PrChecksIcon status={pr.checksStatus} />
              <PrReviewIcon decision={pr.reviewDecision} requested={reviewRequested} />
            </span>
          </span>
          {labels.length > 0 && (
            <span className="flex min-w-0 flex-wrap gap-1 pt-0.5">
              {labels.map((label) => (
                <PrLabelChip key={label.name} label={label} size="xs" />
              ))}
            </span>
          )}
        </span>
      </button>
    </Tooltip>
  )
}
