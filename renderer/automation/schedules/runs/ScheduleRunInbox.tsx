/*
 * Renders the inbox of run results: a search field and filter tabs above the rows, and a button
 * that loads more below them. It keeps no state of its own; the filter, the search text and the
 * loaded runs come in as props, and user actions go out through the callbacks. The rows get the
 * commands directly.
 */
import { Archive, CheckCheck, Inbox, SearchX } from 'lucide-react'
import type { ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import type { AutomationsState, InboxQuery } from '../createAutomationsFeed.ts'
import type { ScheduleCommands } from '../createScheduleCommands.ts'
import { ScheduleRunInboxRow } from './ScheduleRunInboxRow.tsx'

/**
 * Extends the feed's state with the query it belongs to. The filter and the search must match the
 * runs passed in, since the text for an empty list is derived from them.
 */
type Props = AutomationsState & {
  filter: InboxQuery['filter']
  search: string
  commands: ScheduleCommands
  onFilter: (filter: InboxQuery['filter']) => void
  onSearch: (text: string) => void
  onOpen: (run: ScheduleRun) => void
  onLoadMore: () => void
}

/** Lists the results of all schedules' runs, with the latest first. */
export function ScheduleRunInbox(props: Props) {
  // Rows take precedence over the loader, so loading more leaves the list in place and only the
  // button shows that it is pending. After a failed load, an empty list gets no empty state,
  // because it isn't known that there are no results. A run whose schedule isn't among the
  // schedules is still listed, as “Deleted schedule”.
  const { schedules, runs, loading, loadError, filter, search } = props
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          label={t(msg('Search results', 'to search among the results of runs'))}
          className="flex-1 basis-56"
          value={search}
          onChange={props.onSearch}
        />
        <SegmentedTabs
          ariaLabel={t('Filter results')}
          tabs={[
            { id: 'unread', label: t('Unread') },
            { id: 'all', label: t('All') },
            { id: 'archived', label: t('Archived') },
          ]}
          active={filter}
          onChange={props.onFilter}
        />
      </div>
      {runs.length > 0 ? (
        <ContentSurface variant="group" role="list" aria-label={t('Results')}>
          {runs.map((run) => (
            <ScheduleRunInboxRow
              key={run.id}
              run={run}
              name={schedules.find(({ id }) => id === run.scheduleId)?.name ?? t('Deleted schedule')}
              commands={props.commands}
              onOpen={props.onOpen}
            />
          ))}
        </ContentSurface>
      ) : loading ? (
        <div className="h-32">
          <CenteredLoader />
        </div>
      ) : (
        !loadError && <EmptyState {...whyEmpty(filter, search)} className="h-auto!" />
      )}
      {props.hasMore && (
        <div className="flex justify-center">
          <Button variant="secondary" isPending={loading} onPress={props.onLoadMore}>
            {t('Load more')}
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * Explains an empty list by its narrowest cause. The search is checked first: with the text “oven”
 * under Unread, the message is that nothing matches, not that everything is read. A search of
 * spaces alone counts as no search.
 */
function whyEmpty(filter: InboxQuery['filter'], search: string) {
  if (search.trim()) return { icon: SearchX, title: t('No matching results.') }
  if (filter === 'unread') return { icon: CheckCheck, title: t('No unread results.') }
  if (filter === 'archived') return { icon: Archive, title: t('No archived results.') }
  return {
    icon: Inbox,
    title: t('No results yet'),
    description: t('The results of scheduled runs appear here.'),
  }
}
