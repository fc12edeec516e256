/*
 * Shows one run in a modal: its status, stop reason, errors, summary, changed files and completion
 * check. The run can come from three places: the copy it was opened with, the inbox, and the
 * schedule's history, which is loaded here and polled while the run is live. useScheduleRunDetail
 * chooses among them, and everything below works on the chosen copy. The footer can retry the
 * schedule or go to the run's thread.
 */
import { i18n } from '../../../frame/text/i18n.ts'
import type { Schedule, ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { msg, t, type Message } from '../../../frame/text/t.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { navigateToThread } from '../../../threads/actions/navigation/navigateToThread.ts'
import { isAtWork, isRunLive, isScheduleLive } from '../liveness.ts'
import { formatDateTime } from '../localTime.ts'
import type { ScheduleHostKey } from '../scheduleHost.ts'
import { RunStatusIcon, SCHEDULE_RUN_STATUS_LABELS } from './RunStatusIcon.tsx'
import { RunSummary } from './runSummary.tsx'
import { useRunThread, useScheduleRuns } from './useScheduleRuns.ts'

const NEEDS_USER = msg('The run needs your input.')
const INTERRUPTED = msg('The run was interrupted.')
/**
 * The map is partial: a stop reason without an entry, or a run without a stop reason, simply shows
 * no line. Several reasons share one text, for example 'approval-required' and 'reply-required',
 * which both tell the user that input is needed.
 */
const STOP_REASONS: Partial<Record<string, Message>> = {
  'retry-pending': msg('A retry is pending.'),
  'retry-cancelled': msg('The retry was cancelled.'),
  'completion-condition': msg('The stop condition was met.'),
  'completion-evaluation-error': msg('The completion check failed.'),
  'agent-unavailable': msg("The agent couldn't start. The next run takes place as scheduled."),
  'time-limit': msg('The time limit was reached.'),
  'approval-required': NEEDS_USER,
  'reply-required': NEEDS_USER,
  'trust-required': NEEDS_USER,
  'supervisor-reset': INTERRUPTED,
  'host-shutdown': INTERRUPTED,
  'thread-exited': INTERRUPTED,
  interrupted: INTERRUPTED,
  'target-busy': msg('The target thread was busy.'),
  'misfire-policy': msg('The run was handled as set under “Missed runs”.'),
}

type Props = {
  hostKey: ScheduleHostKey
  /**
   * Fixes which run the dialog is about. Its data is shown only until the inbox or the loaded
   * history has a copy with the same id.
   */
  opened: ScheduleRun
  /** The run as listed in the inbox, if it is there. */
  listed: ScheduleRun | undefined
  schedule: Schedule | undefined
  onRetry: (schedule: Schedule) => unknown
  onClose: () => void
}

export function ScheduleRunDialog({ hostKey, opened, listed, schedule, onRetry, onClose }: Props) {
  const { run, error } = useScheduleRunDetail(hostKey, opened, listed)
  // Runs that carry no attempt or iteration are shown as the first of each.
  const { status, result, attempt = 1, iteration = 1 } = run
  const thread = useRunThread(hostKey, run)
  const stopReason = STOP_REASONS[result?.stopReason ?? '']
  // The evaluation supplies the condition, the reason and the confidence, but not the verdict.
  // “Condition met” appears only if the stop reason is 'completion-condition', however high the
  // confidence is.
  const evaluation = result?.completionEvaluation

  // Closes the dialog and the mobile utility page before it navigates. The button is disabled
  // without a thread, so the check mainly narrows the type.
  function openRunThread(): void {
    onClose()
    usePanelStore.getState().closeMobileUtilityPage()
    if (thread) navigateToThread(thread.id)
  }

  // Retry acts on the schedule, not on this single run. It is therefore left out when the schedule
  // is missing, and also while the schedule's last status is running or waiting for approval.
  const footer = (
    <>
      <Button variant="ghost" onPress={onClose}>
        {t('Close')}
      </Button>
      {schedule && !isScheduleLive(schedule) && (
        <Button
          variant="secondary"
          onPress={() => {
            onClose()
            onRetry(schedule)
          }}
        >
          {t('Retry')}
        </Button>
      )}
      <Button isDisabled={!thread} onPress={openRunThread}>
        {t('Open thread')}
      </Button>
    </>
  )
  return (
    <Modal isOpen size="lg" title={schedule?.name ?? t('Schedule')} footer={footer} onOpenChange={onClose}>
      <div className="flex flex-col gap-4 text-sm text-foreground">
        <FormError text={error} />
        <div className="flex flex-col gap-0.5 text-xs text-muted">
          <p className="flex items-center gap-1.5">
            <span aria-hidden className="flex">
              <RunStatusIcon status={status} />
            </span>
            {t(SCHEDULE_RUN_STATUS_LABELS[status])} · {formatDateTime(run.startedAt)}
          </p>
          <p>{t('Attempt {attempt} · Iteration {iteration}', { attempt, iteration })}</p>
          {stopReason && <p className="text-foreground">{t(stopReason)}</p>}
          {result?.pausedSchedule && (
            <p className="text-foreground">
              {t('The schedule is paused because this run failed. Resume it once the problem is solved.')}
            </p>
          )}
        </div>
        <FormError text={run.error} />
        <RunSummary
          text={
            result?.summary ||
            run.summary ||
            t(isAtWork(status) ? 'The run is still in progress.' : 'No summary')
          }
        />
        {result && result.changedFiles.length > 0 && (
          <section className="flex flex-col gap-1">
            <h3 className="text-xs font-medium text-muted">{t('Changed files')}</h3>
            <ul className="font-mono text-xs wrap-anywhere select-text">
              {result.changedFiles.map((path) => (
                <li key={path}>{path}</li>
              ))}
            </ul>
          </section>
        )}
        {evaluation && (
          <section className="flex flex-col gap-1 wrap-anywhere">
            <h3 className="text-xs font-medium text-muted">{t('Completion check')}</h3>
            <p>{evaluation.condition}</p>
            <p className="font-medium">
              {result.stopReason === 'completion-condition' ? t('Condition met') : t('Condition not met')}
            </p>
            <p className="text-muted">{evaluation.reason}</p>
            <p className="text-xs text-muted">
              {t('Confidence: {percent}', {
                percent: evaluation.confidence.toLocaleString(i18n.locale, { style: 'percent' }),
              })}
            </p>
          </section>
        )}
        {!thread && run.threadId && (
          <p className="text-xs text-muted">{t('The thread of this run is no longer available.')}</p>
        )}
      </div>
    </Modal>
  )
}

/**
 * Returns the latest state of a run. The inbox and the dialog load it at different times. If only one of them
 * shows that it has ended, that one is newer.
 */
function useScheduleRunDetail(
  hostKey: ScheduleHostKey,
  opened: ScheduleRun,
  listed: ScheduleRun | undefined,
) {
  // Chooses the copy to show. If the inbox still says running but the history says succeeded, the
  // history's copy is shown, and the other way round. If both are live or both have ended, the
  // inbox copy wins because it comes first. With neither copy, the opened run is used.
  function shownRun(runs: ScheduleRun[] | undefined): ScheduleRun {
    const copies = [listed, runs?.find(({ id }) => id === opened.id)].filter((copy) => copy !== undefined)
    return copies.find((copy) => !isRunLive(copy)) ?? copies[0] ?? opened
  }
  // The polling condition puts the runs just read through shownRun, so it judges the same copy
  // that the dialog would show. A pending retry counts as live, so polling doesn't stop between
  // two attempts.
  const { runs, error } = useScheduleRuns(hostKey, opened.scheduleId, (read) => isRunLive(shownRun(read)))
  return { run: shownRun(runs), error }
}
