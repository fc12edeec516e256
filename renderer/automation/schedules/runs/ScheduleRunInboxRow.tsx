/*
 * Renders one run in the inbox, with a large button that opens it and small ones that cancel it,
 * mark it as read or unread, and archive or unarchive it. The small buttons send commands through
 * act, which blocks the whole row until the command is done. What the row shows comes from the run
 * passed in, not from a local guess at the command's outcome.
 */
import { Archive, ArchiveRestore, CircleStop, Mail, MailOpen } from 'lucide-react'
import { useState } from 'react'
import type { ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { msg, t } from '../../../frame/text/t.ts'
import type { ScheduleCommands } from '../createScheduleCommands.ts'
import { isAtWork, isRunLive } from '../liveness.ts'
import { formatDateTime } from '../localTime.ts'
import { RunStatusIcon, SCHEDULE_RUN_STATUS_LABELS } from './RunStatusIcon.tsx'
import { summaryLine } from './runSummary.tsx'

/**
 * The error badge reuses the label of the failed status, so both read the same.
 */
const SEVERITIES = {
  error: { label: SCHEDULE_RUN_STATUS_LABELS.failed, color: 'text-danger' },
  warning: { label: msg('Warning'), color: 'text-warning' },
  info: { label: msg('Info'), color: 'text-muted' },
} as const

type Props = {
  run: ScheduleRun
  name: string
  commands: ScheduleCommands
  onOpen: (run: ScheduleRun) => void
}

export function ScheduleRunInboxRow({ run, name, commands, onOpen }: Props) {
  const { id, result, status } = run
  const [isBusy, setBusy] = useState(false)
  // A run without a result counts as read and not archived. It also gets no buttons for either,
  // since these flags belong to the result.
  const isUnread = result?.unread === true
  const isArchived = Boolean(result?.archivedAt)
  // A severity in the result decides. Otherwise a run with an error is shown as an error and one
  // without as info, so a warning can only come from the result.
  const severity = SEVERITIES[result?.severity ?? (run.error ? 'error' : 'info')]

  // The caller has already started the command when it passes the promise. Until that fulfils,
  // every button in the row is disabled, so that a second command can't overlap with the first.
  function act(command: Promise<unknown>): void {
    setBusy(true)
    void command.then(() => setBusy(false))
  }

  // The status word is left out for a run that has plainly succeeded or failed. A failed run with
  // a pending retry still shows “Retry pending” and keeps its cancel button, because isRunLive
  // includes it, but it has no status icon, which depends on isAtWork.
  return (
    <div
      role="listitem"
      className={`flex flex-wrap items-center justify-end pr-2 ${isUnread ? 'bg-overlay/60 dark:bg-accent/5' : ''}`}
    >
      <button
        type="button"
        disabled={isBusy}
        className="flex min-w-0 flex-1 basis-48 gap-2.5 rounded-md px-3 py-2.5 text-start -outline-offset-2 outline-focus focus-visible:outline-2"
        onClick={() => onOpen(run)}
      >
        <span aria-hidden className={`mt-1.5 size-2 shrink-0 rounded-full ${isUnread ? 'bg-accent' : ''}`} />
        <span className="flex min-w-0 flex-col gap-0.5">
          <span className="flex flex-wrap items-center gap-x-2">
            <span className={`max-w-full truncate text-sm ${isUnread ? 'font-semibold' : ''}`}>{name}</span>
            <span
              className={`shrink-0 rounded-full border border-current/35 px-1.5 text-2xs font-medium ${severity.color}`}
            >
              {t(severity.label)}
            </span>
          </span>
          <span className={`line-clamp-2 text-xs wrap-anywhere ${run.error ? 'text-danger' : ''}`}>
            {runDisplayText(run) || t('No summary')}
          </span>
          <span className="flex flex-wrap items-center gap-x-1.5 text-xs text-muted">
            {isAtWork(status) && (
              <span aria-hidden className="flex">
                <RunStatusIcon status={status} />
              </span>
            )}
            {(isRunLive(run) || (status !== 'succeeded' && status !== 'failed')) && (
              <span>
                {result?.stopReason === 'retry-pending'
                  ? t('Retry pending')
                  : t(SCHEDULE_RUN_STATUS_LABELS[status])}{' '}
                ·
              </span>
            )}
            {result?.pausedSchedule && <span>{t('Schedule paused')} ·</span>}
            {formatDateTime(run.startedAt)}
          </span>
        </span>
      </button>
      {isRunLive(run) && (
        <IconButton label={t('Cancel run')} isDisabled={isBusy} onPress={() => act(commands.cancelRun(id))}>
          <CircleStop />
        </IconButton>
      )}
      {result && (
        <>
          <IconButton
            label={isUnread ? t('Mark as read') : t('Mark as unread')}
            isDisabled={isBusy}
            onPress={() => act(commands.changeRun({ id, unread: !isUnread }))}
          >
            {isUnread ? <MailOpen /> : <Mail />}
          </IconButton>
          <IconButton
            label={isArchived ? t('Unarchive') : t('Archive')}
            isDisabled={isBusy}
            onPress={() => act(commands.changeRun({ id, archived: !isArchived }))}
          >
            {isArchived ? <ArchiveRestore /> : <Archive />}
          </IconButton>
        </>
      )}
    </div>
  )
}

/**
 * An error hides any summary. The result can be undefined or empty, and the caller then shows “No
 * summary”.
 */
function runDisplayText({ error, result, summary }: ScheduleRun): string | undefined {
  if (error) return translateKnownMessage(error)
  const said = result?.summary || summary
  return said && summaryLine(said)
}
