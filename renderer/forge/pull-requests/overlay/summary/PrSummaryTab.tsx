/*
 * Chooses between the summary and its placeholders, and arranges the sections for the place where
 * they appear. Without details for the current source, it shows an error, a notice or a loader.
 * With them, it uses one of two layouts, depending on whether there is a flow root. The sections
 * are rendered without props, so this component passes no data down to them.
 */
import { CenteredLoader } from '../../../../frame/controls/CenteredLoader.tsx'
import { t } from '../../../../frame/text/t.ts'
import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { PrErrorCard } from '../../parts/PrErrorCard.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import { PrChecksSection } from './PrChecksSection.tsx'
import { PrConversationSection } from './PrConversationSection.tsx'
import { PrDescriptionSection } from './PrDescriptionSection.tsx'
import { PrLabelsSection } from './PrLabelsSection.tsx'
import { PrChangeStats, PrMergeStatusSection } from './PrMergeStatusSection.tsx'
import { PrNewCommentBox } from './PrNewCommentBox.tsx'
import { PrReviewersSection } from './PrReviewersSection.tsx'

/** The description and the conversation, beside reviewers, labels and the like. */
export function PrSummaryTab() {
  const { cacheKey, source, loadError, contentReady, reload } = usePrScope()
  const isFlow = usePrFlowRoot() !== undefined
  const details = usePrDetails(cacheKey)
  // Details that belong to a different source are treated like missing ones, so that they aren't
  // shown under the current source.
  if (!details || prSourceKey(details.source) !== prSourceKey(source)) {
    // The error comes first, so a failed load offers a retry. It is only reached without usable
    // details; if there are some, they stay visible despite an error.
    if (loadError) return <PrErrorCard message={loadError} onRetry={reload} />
    // Loading has ended without details at this point, so a loader would never go away.
    if (contentReady)
      return <p className="p-8 text-center text-sm text-muted">{t("The details aren't available.")}</p>
    return (
      <div className={isFlow ? 'h-48' : 'h-full'}>
        <CenteredLoader />
      </div>
    )
  }
  const conversation = (
    <div className="flex min-w-0 flex-col gap-6">
      <PrDescriptionSection />
      <PrConversationSection />
      <PrNewCommentBox />
    </div>
  )
  const facts = t('Pull request details')
  // In a flow, the merge status comes before the conversation and the remaining sections follow
  // it. The change stats are left out here.
  if (isFlow) {
    return (
      <div className="flex flex-col gap-6 px-4 pb-6">
        <aside aria-label={facts}>
          <PrMergeStatusSection />
        </aside>
        {conversation}
        <div>
          <PrReviewersSection />
          <PrLabelsSection />
          <PrChecksSection />
        </div>
      </div>
    )
  }
  // This layout scrolls by itself, and its columns depend on the width of this container, not of
  // the window. At 800px the side column is 14rem wide; from 900px on it gets 17rem.
  return (
    <div className="@container h-full overflow-y-auto">
      <div className="mx-auto grid max-w-[75rem] gap-8 px-6 pb-20 @min-[740px]:grid-cols-[minmax(0,1fr)_14rem] @min-[900px]:grid-cols-[minmax(0,1fr)_17rem]">
        {/* Where there is no room for a second column, this comes first, because conversations can be long. */}
        <aside
          aria-label={facts}
          className="grid grid-cols-[repeat(auto-fill,minmax(12rem,1fr))] gap-x-8 gap-y-4 @min-[740px]:order-last @min-[740px]:block @max-[740px]:*:border-t-0 @max-[740px]:*:py-0"
        >
          <PrMergeStatusSection />
          <PrChangeStats />
          <PrReviewersSection />
          <PrLabelsSection />
          <PrChecksSection />
        </aside>
        {conversation}
      </div>
    </div>
  )
}
