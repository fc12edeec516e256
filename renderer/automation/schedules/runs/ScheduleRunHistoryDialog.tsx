/*
 * Lists the past runs of one schedule in a modal. The dialog itself only sets the title and the
 * key; History loads the runs and polls them while the schedule is live, and each row looks up its
 * run's thread to name the model and effort. A click hands the run to the caller.
 */
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { ThreadProviderIcon } from '../../../agents/icon/ThreadProviderIcon.tsx'
import { effortLabel, resolveModelLabel } from '../../../agents/modelLabels.ts'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { Schedule, ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { t } from '../../../frame/text/t.ts'
import { isScheduleLive } from '../liveness.ts'
import { formatDateTime } from '../localTime.ts'
import type { ScheduleHostKey } from '../scheduleHost.ts'
import { RunStatusIcon, SCHEDULE_RUN_STATUS_LABELS } from './RunStatusIcon.tsx'
import { summaryLine } from './runSummary.tsx'
import { useRunThread, useScheduleRuns } from './useScheduleRuns.ts'

type Props = { hostKey: ScheduleHostKey; schedule: Schedule; onViewRun: (run: ScheduleRun) => void }

/**
 * The key joins the schedule's id with its liveness. When a schedule starts or ends its work, the
 * key changes, for example from “a false” to “a true”, and React mounts a new History whose hooks
 * start afresh.
 */
export function ScheduleRunHistoryDialog({ onClose, ...props }: Props & { onClose: () => void }) {
  const { id, name } = props.schedule
  return (
    <Modal isOpen title={name} onOpenChange={onClose}>
      <History key={`${id} ${isScheduleLive(props.schedule)}`} {...props} />
    </Modal>
  )
}

function History({ hostKey, schedule, onViewRun }: Props) {
  const { runs, error } = useScheduleRuns(hostKey, schedule.id, () => isScheduleLive(schedule))
  // Must come before the loader, or a failed first load would look as if it were still going on.
  // Once runs are there, an error is shown above them instead of replacing them.
  if (!runs && error) return <FormError text={error} />
  if (!runs)
    return (
      <div className="h-20">
        <CenteredLoader />
      </div>
    )
  if (runs.length === 0)
    return <p className="py-6 text-center text-sm text-muted">{t("This schedule hasn't run yet.")}</p>
  return (
    <>
      <FormError text={error} />
      <ul aria-label={t('Run history')}>
        {runs.map((run) => (
          <li key={run.id}>
            <ScheduleRunHistoryRow hostKey={hostKey} run={run} onViewRun={onViewRun} />
          </li>
        ))}
      </ul>
    </>
  )
}

function ScheduleRunHistoryRow({ hostKey, run, onViewRun }: Omit<Props, 'schedule'> & { run: ScheduleRun }) {
  const thread = useRunThread(hostKey, run)
  // Without a thread there is neither an agent nor a config, so modelLine ends up empty and the
  // row shows the status label in its place.
  const agent = useHostAgentStatusLists(hostKey).windows.find(({ kind }) => kind === thread?.agentKind)
  const { model, effort } = thread?.config ?? {}
  // A model without a known label is shown by its raw name. Missing parts are filtered out before
  // joining, so a lone model gets no trailing separator.
  const modelLine = [resolveModelLabel(agent, model) ?? model, effort && effortLabel(effort)]
    .filter(Boolean)
    .join(' · ')
  // Uses || rather than ??, so an empty summary in the result also falls back to the run's own.
  const summary = run.result?.summary || run.summary
  return (
    <button
      type="button"
      className="flex min-h-control w-full flex-col justify-center gap-0.5 rounded-md px-2 py-1.5 text-start text-xs -outline-offset-2 outline-focus hover:bg-default-soft focus-visible:outline-2"
      onClick={() => onViewRun(run)}
    >
      <span className="flex w-full items-center gap-2">
        {thread && <ThreadProviderIcon thread={thread} className="size-4 shrink-0" />}
        <span className="min-w-0 flex-1 truncate text-sm text-foreground">
          {modelLine || t(SCHEDULE_RUN_STATUS_LABELS[run.status])}
        </span>
        <RunStatusIcon status={run.status} />
        <span className="shrink-0 text-muted tabular-nums">{formatDateTime(run.startedAt)}</span>
      </span>
      {run.error && (
        <span className="line-clamp-2 wrap-anywhere text-danger">{translateKnownMessage(run.error)}</span>
      )}
      {summary && <span className="line-clamp-2 wrap-anywhere text-muted">{summaryLine(summary)}</span>}
    </button>
  )
}
