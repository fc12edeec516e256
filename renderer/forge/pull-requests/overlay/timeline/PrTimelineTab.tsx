/*
 * Shows the timeline tab: a filter menu, an order toggle and the list of entries. The entries are
 * rebuilt only when the details change, while the filter and the order are applied to them on each
 * render. Both choices are local state, so they are lost when the tab unmounts. Inside a flow root
 * the list takes its natural height; otherwise the tab fills its container and scrolls the list
 * itself.
 */
import { ListFilter } from 'lucide-react'
import { useMemo, useState } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../../frame/controls/CenteredLoader.tsx'
import { type Message, msg, t } from '../../../../frame/text/t.ts'
import { choiceSection } from '../../list/listMenus.tsx'
import { PrErrorCard } from '../../parts/PrErrorCard.tsx'
import { ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import { OrderToggle } from '../summary/PrConversationSection.tsx'
import { PrTimelineEntryRow } from './PrTimelineEntryRow.tsx'
import { buildPrTimelineEntries, matchesTimelineFilter, type TimelineFilter } from './timelineEntries.ts'

/**
 * Serves both the menu and its trigger, which shows the current choice. The type requires a text
 * for each filter.
 */
const FILTERS: Readonly<Record<TimelineFilter, Message>> = {
  all: msg('Everything'),
  events: msg('Events'),
  commits: msg('Commits'),
  reviews: msg('Reviews and comments'),
}

export function PrTimelineTab() {
  const { cacheKey, contentReady, loadError, reload } = usePrScope()
  const isFlow = usePrFlowRoot() !== undefined
  const details = usePrDetails(cacheKey)
  const [filter, setFilter] = useState<TimelineFilter>('all')
  const [isNewestFirst, setNewestFirst] = useState(false)
  const entries = useMemo(() => buildPrTimelineEntries(details), [details])

  // Details that are already held are shown even if the content isn't ready or loading has failed.
  // The error card and the loader appear only when there is nothing to show.
  if (!contentReady && !details) {
    if (loadError) return <PrErrorCard message={loadError} onRetry={reload} />
    return (
      <div className={isFlow ? 'h-48' : 'h-full'}>
        <CenteredLoader />
      </div>
    )
  }
  const matching = entries.filter((entry) => matchesTimelineFilter(entry, filter))
  // The entries come oldest first with undated ones at the end, so the reversed list begins with
  // the undated ones.
  const shown = isNewestFirst ? matching.toReversed() : matching
  return (
    <div className={`flex flex-col ${isFlow ? 'px-4 pb-6' : 'h-full'}`}>
      <div className={`flex justify-end gap-1 pb-2 ${isFlow ? '' : 'px-6'}`}>
        <ResponsiveActionMenu
          label={t('Show')}
          sections={[choiceSection('filter', t('Show'), FILTERS, filter, setFilter)]}
          trigger={
            <Button size="sm" variant="ghost">
              <ListFilter />
              {t(FILTERS[filter])}
            </Button>
          }
        />
        <OrderToggle isNewestFirst={isNewestFirst} onChange={setNewestFirst} />
      </div>
      <div className={isFlow ? '' : 'min-h-0 flex-1 overflow-y-auto px-6 pb-20'}>
        {shown.length === 0 ? (
          <p className="py-8 text-center text-sm text-muted">
            {entries.length === 0 ? t('Nothing has happened yet.') : t('Nothing matches the filter.')}
          </p>
        ) : (
          <ol className="relative mx-auto flex max-w-conversation flex-col gap-4 before:absolute before:inset-y-3 before:left-3 before:w-px before:bg-border">
            {shown.map((entry) => (
              <PrTimelineEntryRow key={entry.id} entry={entry} />
            ))}
          </ol>
        )}
      </div>
    </div>
  )
}
