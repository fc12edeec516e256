import { type ReactNode, useState } from 'react'
import { chooseDraftAgent } from '../../agents/chooseDraftAgent.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Schedule, ScheduleRun } from '../../contracts/records/automation/schedule.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { SegmentedTabs, tabCountTrailing } from '../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import type { InboxQuery } from './createAutomationsFeed.ts'
import { createScheduleCommands } from './createScheduleCommands.ts'
import { ScheduleEditorDialog } from './editor/ScheduleEditorDialog.tsx'
import { typedSchedule } from './editor/typedSchedule.ts'
import { NewScheduleButton } from './NewScheduleButton.tsx'
import { PhoneScheduleToolbar } from './PhoneScheduleToolbar.tsx'
import { ScheduleRunDialog } from './runs/ScheduleRunDialog.tsx'
import { ScheduleRunHistoryDialog } from './runs/ScheduleRunHistoryDialog.tsx'
import { ScheduleRunInbox } from './runs/ScheduleRunInbox.tsx'
import { createScheduleDraft, scheduleToDraft, type ScheduleDraft } from './scheduleDraft.ts'
import type { ScheduleHostKey } from './scheduleHost.ts'
import { ScheduleList, type ScheduleFilter } from './ScheduleList.tsx'
import { SchedulePresets } from './SchedulePresets.tsx'
import { startAgentScheduleDraft } from './startAgentScheduleDraft.ts'
import { useAutomationsSnapshot } from './useAutomationsSnapshot.ts'
import { useUsableAgents } from './useUsableAgents.ts'

/** The selected tab, filters and searches of the page, which stay when the user selects another host. */
export type PageChoices = {
  tab: 'schedules' | 'results'
  filter: ScheduleFilter
  search: string
  inboxFilter: InboxQuery['filter']
  inboxSearch: string
}

type Props = {
  hostKey: ScheduleHostKey
  hostMenu: ReactNode
  choices: PageChoices
  onChoose: (change: Partial<PageChoices>) => void
  onDesktopChange: ((desktopId: string) => void) | undefined
}

/** Shows the schedules of one host and the results of their runs. */
export function HostSchedules({ hostKey, hostMenu, choices, onChoose, onDesktopChange }: Props) {
  const { tab, filter, search, inboxFilter, inboxSearch } = choices
  const isCompact = useCompactLayout()
  const readOnlyReason = useReadOnlyReason(hostKey)
  const agents = useUsableAgents(hostKey)
  const firstAgent = chooseDraftAgent(agents, undefined)
  const { feed, ...snapshot } = useAutomationsSnapshot(hostKey, inboxFilter, inboxSearch)
  const { schedules, runs, unreadCount, loading, loadError } = snapshot
  const [error, setError] = useState('')
  const [edited, setEdited] = useState(() => typedSchedule.read(hostKey)?.initial)
  const [openedRun, setOpenedRun] = useState<ScheduleRun>()
  const [historyId, setHistoryId] = useState<string>()
  const [doomed, setDoomed] = useState<Schedule>()
  const commands = createScheduleCommands({ hostKey, feed, agents, showError: setError })
  const scheduleOf = (id: string | undefined) => schedules.find((schedule) => schedule.id === id)
  const historyOf = scheduleOf(historyId)

  function edit(draft: ScheduleDraft): void {
    setError('')
    setEdited(draft)
  }

  function openRunResult(run: ScheduleRun): void {
    setHistoryId(undefined)
    setOpenedRun(run)
    if (run.result?.unread) void commands.changeRun({ id: run.id, unread: false })
  }

  const creating = {
    hasAgents: agents.length > 0,
    onByHand: () => edit(createScheduleDraft(firstAgent)),
    onWithAgent: () =>
      setError(
        startAgentScheduleDraft(hostKey)
          ? ''
          : t('Add a project first: the agent needs a folder to start in.'),
      ),
  }

  return (
    <div className={isCompact ? 'px-4 pt-3 pb-24 [&_h1]:sr-only' : 'px-6 py-8'}>
      <SettingsPage
        title={t('Schedules')}
        description={t('Let agents work on their own, at times that you choose.')}
        actions={!isCompact && !readOnlyReason && <NewScheduleButton {...creating} />}
      >
        <div className="flex items-center justify-between gap-2">
          <SegmentedTabs
            ariaLabel={t('Schedules and results')}
            equalWidth={isCompact}
            className={isCompact ? 'w-full' : ''}
            tabs={[
              { id: 'schedules', label: t('Schedules') },
              {
                id: 'results',
                label: t('Results'),
                trailing: unreadCount > 0 && tabCountTrailing(unreadCount),
              },
            ]}
            active={tab}
            onChange={(id) => onChoose({ tab: id })}
          />
          {hostMenu}
        </div>
        {tab === 'schedules' && (
          <div className="flex items-center gap-2">
            {!isCompact && (
              <SearchField
                label={t('Search schedules')}
                className="flex-1"
                value={search}
                onChange={(text) => onChoose({ search: text })}
              />
            )}
            <SegmentedTabs
              ariaLabel={t('Filter schedules')}
              tabs={[
                { id: 'all', label: t('All') },
                { id: 'active', label: t('Active') },
                { id: 'paused', label: t('Paused') },
              ]}
              active={filter}
              onChange={(id) => onChoose({ filter: id })}
            />
          </div>
        )}
        {readOnlyReason && <p className="text-sm text-muted">{readOnlyReason}</p>}
        {!edited && <FormError text={error} />}
        {loadError && (
          <div className="flex items-center justify-between gap-3">
            <FormError text={loadError} />
            <Button size="sm" variant="secondary" onPress={() => ignoreFailure(feed.refresh())}>
              {t('Retry')}
            </Button>
          </div>
        )}
        {tab === 'results' ? (
          <ScheduleRunInbox
            {...snapshot}
            filter={inboxFilter}
            search={inboxSearch}
            commands={commands}
            onFilter={(id) => onChoose({ inboxFilter: id })}
            onSearch={(text) => onChoose({ inboxSearch: text })}
            onOpen={openRunResult}
            onLoadMore={feed.loadMore}
          />
        ) : (
          <>
            <ScheduleList
              {...snapshot}
              hostKey={hostKey}
              filter={filter}
              search={search}
              onShowRuns={({ id }) => setHistoryId(id)}
              onRunNow={commands.runNow}
              onToggleEnabled={commands.toggleEnabled}
              onEdit={(schedule) => edit(scheduleToDraft(schedule))}
              onDelete={setDoomed}
            />
            {!readOnlyReason && (schedules.length > 0 || !(loading || loadError)) && (
              <SchedulePresets
                schedules={schedules}
                agent={firstAgent}
                onCreate={(task) => commands.create(task, 'preset')}
              />
            )}
            {!readOnlyReason && agents.length === 0 && (
              <p className="text-xs text-muted">{t('Install an agent and sign in to create schedules.')}</p>
            )}
          </>
        )}
      </SettingsPage>

      {isCompact && (
        <PhoneScheduleToolbar
          {...creating}
          desktopId={hostKey}
          onDesktopChange={onDesktopChange}
          search={search}
          onSearch={(text) => onChoose({ search: text, tab: 'schedules' })}
        />
      )}
      {edited && (
        <ScheduleEditorDialog
          initial={edited}
          stored={scheduleOf(edited.id)}
          hostKey={hostKey}
          agents={agents}
          commands={commands}
          error={error}
          onClose={() => {
            typedSchedule.forget(hostKey)
            setEdited(undefined)
          }}
        />
      )}
      {openedRun && (
        <ScheduleRunDialog
          key={openedRun.id}
          hostKey={hostKey}
          opened={openedRun}
          listed={runs.find(({ id }) => id === openedRun.id)}
          schedule={scheduleOf(openedRun.scheduleId)}
          onRetry={commands.runNow}
          onClose={() => setOpenedRun(undefined)}
        />
      )}
      {historyOf && (
        <ScheduleRunHistoryDialog
          hostKey={hostKey}
          schedule={historyOf}
          onViewRun={openRunResult}
          onClose={() => setHistoryId(undefined)}
        />
      )}
      {doomed && (
        <ConfirmDialog
          isOpen
          title={t('Delete this schedule?')}
          body={t(
            "“{name}” won't run again, and a run in progress will be stopped. Its results and threads are kept.",
            { name: doomed.name },
          )}
          confirmLabel={t('Delete')}
          onConfirm={() => {
            setDoomed(undefined)
            void commands.remove(doomed.id)
          }}
          onClose={() => setDoomed(undefined)}
        />
      )}
    </div>
  )
}
