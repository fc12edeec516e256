/*
 * Builds the list of tabs for a pull request and renders the panel of the active one.
 * usePrOverlayTabs combines the tab from the navigation with the loaded details and the changed
 * files in the git status store. Its active and guideAvailable are what PrOverlayTabPanel takes as
 * props.
 */
import { FileDiff, GitCommitVertical, MessagesSquare, Route } from 'lucide-react'
import { useState } from 'react'
import type { PrDetails } from '../../../contracts/records/git/pullRequest.ts'
import { type SegmentedTab, tabCountTrailing } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { prSourceKey } from '../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../scope/usePrSummary.ts'
import { PrChangesTab } from './changes/PrChangesTab.tsx'
import { PrReviewGuideTab } from './guide/PrReviewGuideTab.tsx'
import { type PrTab, usePrOverlayNavigation } from './PrOverlayNavigation.tsx'
import { isReviewShown } from './summary/conversation.ts'
import { PrSummaryTab } from './summary/PrSummaryTab.tsx'
import { PrTimelineTab } from './timeline/PrTimelineTab.tsx'

/**
 * A thread counts once, however many replies it has: 2 comments, 1 shown review and 3 threads give
 * 6.
 */
const countConversation = ({ comments, reviews, reviewThreads = [] }: PrDetails) =>
  comments.length + reviews.filter(isReviewShown).length + reviewThreads.length

/**
 * The tabs of a pull request. On a phone they have no icons or counts, and the review guide is in the menu.
 */
export function usePrOverlayTabs() {
  const isCompact = useCompactLayout()
  const { cacheKey, scoped, source } = usePrScope()
  const { tab } = usePrOverlayNavigation()
  const details = usePrDetails(cacheKey)
  const files = useGitStatusStore((state) => state.prFiles[cacheKey]?.length ?? 0)
  // The details must have loaded and must come from the same source as the scope, so the guide is
  // unavailable while they are missing.
  const guideAvailable =
    scoped?.capabilities.reviewGuides === true &&
    details !== undefined &&
    prSourceKey(details.source) === prSourceKey(source)
  // Falls back to the summary without changing the navigation, so the guide is active again as
  // soon as it becomes available.
  const active: PrTab = tab === 'guide' && !guideAvailable ? 'summary' : tab

  const conversation = details ? countConversation(details) : 0
  const withCount = (count: number) => (!isCompact && count > 0 ? { trailing: tabCountTrailing(count) } : {})
  const tabs: SegmentedTab<PrTab>[] = [
    {
      id: 'summary',
      label: t('Summary'),
      icon: !isCompact && <MessagesSquare />,
      ...withCount(conversation),
    },
    { id: 'timeline', label: t('Timeline'), icon: !isCompact && <GitCommitVertical /> },
    { id: 'changes', label: t('Changes'), icon: !isCompact && <FileDiff />, ...withCount(files) },
  ]
  if (!isCompact && guideAvailable) tabs.push({ id: 'guide', label: t('Review guide'), icon: <Route /> })
  return { tabs, active, guideAvailable }
}

/**
 * Shows the selected tab. The review guide stays mounted once it was opened, because an agent may still be
 * writing it.
 */
export function PrOverlayTabPanel({ active, guideAvailable }: { active: PrTab; guideAvailable: boolean }) {
  const [wasGuideOpen, setGuideOpen] = useState(false)
  // Setting state while rendering makes React render this component again at once. The check of
  // wasGuideOpen is needed to stop that from looping.
  if (active === 'guide' && !wasGuideOpen) setGuideOpen(true)
  return (
    <>
      {active === 'summary' && <PrSummaryTab />}
      {active === 'timeline' && <PrTimelineTab />}
      {active === 'changes' && <PrChangesTab />}
      {guideAvailable && wasGuideOpen && (
        <div hidden={active !== 'guide'} className="h-full">
          <PrReviewGuideTab />
        </div>
      )}
    </>
  )
}
