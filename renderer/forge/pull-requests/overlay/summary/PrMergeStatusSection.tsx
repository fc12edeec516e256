/*
 * Provides two sidebar sections, one for the merge status of a pull request and one for its size.
 * The first turns the merge state into a coloured label and short notes on what holds the merge
 * back. The second reads the loaded details, shows nothing without them, and links its file count
 * to the tab with the changes.
 */
import { t } from '../../../../frame/text/t.ts'
import { pullRequestIsActive } from '../../../../state/git/pullRequests/badgeState.ts'
import { usePrMergeState } from '../../actions/usePrMergeState.ts'
import { ChangeCounts } from '../../parts/ChangeCounts.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrSidebarSection } from './PrSidebarSection.tsx'

export function PrMergeStatusSection() {
  const { prKey, cacheKey, projectId } = usePrScope()
  const merge = usePrMergeState(prKey, cacheKey, projectId)
  const isActive = pullRequestIsActive(merge.state)
  // Each entry is a text or a falsy value, which is skipped when rendering. Several notes can show
  // at once. The block reason needs the exact state `open`, while the other two accept each state
  // that counts as active.
  const notes = [
    merge.state === 'open' && merge.blockReason,
    isActive && merge.isPendingChecksBlock && t('It can be merged once the checks have passed.'),
    isActive && merge.isAwaitingReview && t('It can be merged once it has been reviewed.'),
  ]
  return (
    <PrSidebarSection title={t('Merge status')}>
      <p className="flex items-center gap-2 text-sm">
        {merge.statusLabel ? (
          <>
            <span aria-hidden className={`size-2 shrink-0 rounded-full bg-current ${merge.tone}`} />
            <span className="font-medium">{merge.statusLabel}</span>
          </>
        ) : (
          <span className="text-muted">—</span>
        )}
      </p>
      {notes.map(
        (note) =>
          note && (
            <p key={note} className="text-xs text-muted">
              {note}
            </p>
          ),
      )}
    </PrSidebarSection>
  )
}

export function PrChangeStats() {
  const details = usePrDetails(usePrScope().cacheKey)
  const { setTab } = usePrOverlayNavigation()
  if (!details) return null
  // Details without review threads are treated as having none.
  const { additions, deletions, changedFiles, comments, reviewThreads = [] } = details
  // Counts the comments inside the threads, not the threads themselves. Two plain comments and two
  // threads with 3 and 1 comments give 2 + 3 + 1 = 6. The texts of reviews aren't included.
  const count = comments.length + reviewThreads.reduce((sum, thread) => sum + thread.comments.length, 0)
  return (
    <PrSidebarSection title={t('Size')}>
      <p className="flex items-center gap-2 text-sm">
        <ChangeCounts additions={additions} deletions={deletions} />
        <button type="button" className="text-muted hover:text-foreground" onClick={() => setTab('changes')}>
          {t('{count, plural, one {# file} other {# files}}', { count: changedFiles })}
        </button>
      </p>
      <p className="text-xs text-muted">
        {t('{count, plural, one {# comment} other {# comments}}', { count })}
      </p>
    </PrSidebarSection>
  )
}
