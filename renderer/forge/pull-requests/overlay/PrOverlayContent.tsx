/*
 * Lays out an open pull request for the desktop and for phones, using the same title header, tabs
 * and tab panel. The active tab comes from shared hooks and is changed through the navigation, so
 * neither layout keeps a copy of it. The desktop layout places the title and tabs above the panel,
 * while the phone layout scrolls title and panel together and adds floating buttons that depend on
 * the active tab.
 */
import { MessageCircleQuestion } from 'lucide-react'
import { useState } from 'react'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import {
  MobileCircleButton,
  MobilePageBottomActions,
  MobilePageBottomBar,
} from '../../../shell/phone/pageSlots.tsx'
import { pullRequestDisplayState } from '../../../state/git/pullRequests/badgeState.ts'
import { usePrScope } from '../scope/usePrOverlayScope.ts'
import { useIsOwnPr, usePrSummary } from '../scope/usePrSummary.ts'
import { useAskSession } from './ask/askSession.ts'
import { PrReadOnlyNotice } from './header/PrReadOnlyNotice.tsx'
import { PrTitleHeader } from './header/PrTitleHeader.tsx'
import { MobileMergeButton } from './merge/MobileMergeButton.tsx'
import { PrFlowRootProvider } from './prFlowRoot.ts'
import { type PrTab, usePrOverlayNavigation } from './PrOverlayNavigation.tsx'
import { PrOverlayTabPanel, usePrOverlayTabs } from './prOverlayTabs.tsx'
import { PrReviewSubmitControl } from './review/PrReviewSubmitControl.tsx'

/**
 * The `min-h-0` classes let the flex children shrink below the height of their content. Without
 * them, a long tab would stretch the column instead of staying within the overlay.
 */
export function DesktopPrOverlayContent() {
  const { tabs, active, guideAvailable } = usePrOverlayTabs()
  const { setTab } = usePrOverlayNavigation()
  return (
    <div className="flex h-full min-h-0 flex-col">
      <PrReadOnlyNotice suppressLoading className="px-6 pt-3 text-xs text-muted" />
      <PrTitleHeader />
      <div className="overflow-x-auto px-6 pb-3">
        <SegmentedTabs tabs={tabs} active={active} onChange={setTab} ariaLabel={t('Pull request sections')} />
      </div>
      <div role="tabpanel" className="min-h-0 flex-1">
        <PrOverlayTabPanel active={active} guideAvailable={guideAvailable} />
      </div>
    </div>
  )
}

/**
 * On a phone, everything below the title scrolls as one page, with floating tabs within reach of the thumb.
 */
export function MobilePrOverlayContent() {
  // Kept in state rather than in a ref, so that mounting the element causes another render that
  // hands it to the provider. During the first render, the value is still null.
  const [scrollRoot, setScrollRoot] = useState<HTMLElement | null>(null)
  const { tabs, active, guideAvailable } = usePrOverlayTabs()
  const { setTab } = usePrOverlayNavigation()
  // The tabs share one scrolling element, so without the reset a new tab would appear at the
  // offset where the last one was left. Before the element is mounted, only the tab changes.
  function change(tab: PrTab): void {
    setTab(tab)
    scrollRoot?.scrollTo({ top: 0 })
  }
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div ref={setScrollRoot} className="relative min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <PrFlowRootProvider value={scrollRoot}>
          <PrTitleHeader />
          <div role="tabpanel">
            <PrOverlayTabPanel active={active} guideAvailable={guideAvailable} />
          </div>
        </PrFlowRootProvider>
      </div>
      <MobilePageBottomBar>
        <SegmentedTabs
          equalWidth
          className="w-full [&_[role=tab]]:px-1"
          delayActiveText
          tabs={tabs}
          active={active}
          onChange={change}
          ariaLabel={t('Pull request sections')}
        />
      </MobilePageBottomBar>
      <MobilePrActions active={active} />
    </div>
  )
}

/**
 * The right side offers the control for submitting a review on the changes tab, and the merge
 * button on the others. The left side offers the question button only while the session is
 * available and not already open.
 */
function MobilePrActions({ active }: { active: PrTab }) {
  const { prKey, cacheKey, location, prNumber, readOnly, reload } = usePrScope()
  const summary = usePrSummary(prKey)
  const isOwnPr = useIsOwnPr(prKey)
  const ask = useAskSession()
  // Without a summary, the pull request counts as not open, so the merge button stays away until
  // its state is known.
  const isOpen = summary ? pullRequestDisplayState(summary) === 'open' : false
  return (
    <>
      <MobilePageBottomActions side="left">
        {ask?.available && !ask.open && (
          <MobileCircleButton aria-label={t('Ask about this pull request')} onPress={() => ask.setOpen(true)}>
            <MessageCircleQuestion />
          </MobileCircleButton>
        )}
      </MobilePageBottomActions>
      <MobilePageBottomActions side="right">
        {active === 'changes' ? (
          <PrReviewSubmitControl
            triggerPresentation="circle"
            projectLocation={location}
            prNumber={prNumber}
            prKey={prKey}
            cacheKey={cacheKey}
            isOwn={isOwnPr}
            disabled={readOnly}
            onSubmitted={reload}
          />
        ) : (
          isOpen && <MobileMergeButton />
        )}
      </MobilePageBottomActions>
    </>
  )
}
