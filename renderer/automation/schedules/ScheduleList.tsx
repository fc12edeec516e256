import { CalendarClock, SearchX } from 'lucide-react'
import type { Schedule } from '../../contracts/records/automation/schedule.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { ContentSurface } from '../../shell/frame/ContentSurface.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { useHiddenWorkspaceProjectIds } from '../../state/selectors/workspaces.ts'
import type { AutomationsState } from './createAutomationsFeed.ts'
import { idOnHost, rowsOfHost, type ScheduleHostKey } from './scheduleHost.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { ScheduleRow, type ScheduleRowActions } from './ScheduleRow.tsx'

export type ScheduleFilter = 'all' | 'active' | 'paused'

type Props = ScheduleRowActions &
  Pick<AutomationsState, 'schedules' | 'loading' | 'loadError'> & {
    hostKey: ScheduleHostKey
    filter: ScheduleFilter
    search: string
  }

export function ScheduleList({ schedules, loading, loadError, hostKey, filter, search, ...actions }: Props) {
  const isReadOnly = useReadOnlyReason(hostKey) !== undefined
  const projects = useAppStore((state) => state.projects)
  const hiddenIds = useHiddenWorkspaceProjectIds()
  const hiddenOnHost = rowsOfHost(projects, hostKey)
    .filter(({ id }) => hiddenIds.has(id))
    .map(idOnHost)
  const visible = schedules.filter(({ projectId }) => !projectId || !hiddenOnHost.includes(projectId))
  const listed = visible.filter((schedule) => passes(schedule, filter, search))
  const hiddenByWorkspaceCount = schedules.length - visible.length

  if (schedules.length === 0 && loadError) return null
  if (schedules.length === 0 && loading)
    return (
      <div className="h-32">
        <CenteredLoader />
      </div>
    )
  return (
    <>
      {listed.length > 0 ? (
        <ContentSurface variant="group" role="list" aria-label={t('Schedules')}>
          {listed.map((schedule) => (
            <ScheduleRow key={schedule.id} schedule={schedule} isReadOnly={isReadOnly} {...actions} />
          ))}
        </ContentSurface>
      ) : visible.length > 0 ? (
        <EmptyState icon={SearchX} title={t('No matching schedules.')} className="h-auto!" />
      ) : (
        <EmptyState
          icon={CalendarClock}
          title={t('No schedules yet')}
          className="h-auto!"
          description={t('A schedule runs your prompt while you are away.')}
        />
      )}
      {hiddenByWorkspaceCount > 0 && (
        <p className="text-xs text-muted">
          {t(
            '{hiddenByWorkspaceCount, plural, one {# schedule belongs to another workspace.} other {# schedules belong to other workspaces.}}',
            { hiddenByWorkspaceCount },
          )}
        </p>
      )}
    </>
  )
}

function passes({ enabled, name, prompt }: Schedule, filter: ScheduleFilter, search: string): boolean {
  if (filter !== 'all' && enabled !== (filter === 'active')) return false
  const wanted = search.trim().toLocaleLowerCase()
  return [name, prompt].some((text) => text.toLocaleLowerCase().includes(wanted))
}
