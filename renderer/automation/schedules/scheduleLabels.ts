/*
 * Turns a schedule's recurrence, and the time at which it runs next, into translated labels.
 * Weekly recurrences are classified by the same `repeatModeOfDays` that the editor uses, so a
 * label and the editor's repeat mode agree.
 */
import { i18n } from '../../frame/text/i18n.ts'
import type { Schedule, ScheduleRecurrence } from '../../contracts/records/automation/schedule.ts'
import { t } from '../../frame/text/t.ts'
import {
  deviceTimeZone,
  formatDateTime,
  formatTimeOfDay,
  inWeekOrder,
  weekdayShortNames,
} from './localTime.ts'
import { repeatModeOfDays } from './scheduleDraft.ts'

export function formatScheduleRecurrence(recurrence: ScheduleRecurrence): string {
  switch (recurrence.kind) {
    case 'once':
      return t('Once, {time}', { time: formatDateTime(recurrence.runAt) })
    case 'hourly': {
      const { minute } = recurrence
      return minute === 0 ? t('Every hour') : t('Every hour at minute {minute}', { minute })
    }
    case 'interval': {
      const { every, unit } = recurrence
      if (unit === 'minutes')
        return t('{every, plural, one {Every minute} other {Every # minutes}}', { every })
      if (unit === 'hours') return t('{every, plural, one {Every hour} other {Every # hours}}', { every })
      return t('{every, plural, one {Every day} other {Every # days}}', { every })
    }
    case 'cron':
      return t('Cron {expression} ({zone})', { expression: recurrence.expression, zone: recurrence.timeZone })
    case 'weekly': {
      const { days, time, timeZone } = recurrence
      const label = formatWeekly(days, time)
      // Names the zone only if it differs from this device's. A recurrence without a zone gets no
      // suffix.
      return timeZone && timeZone !== deviceTimeZone() ? `${label} (${timeZone})` : label
    }
    default:
      // Fails to compile if a new kind of recurrence has no label.
      return recurrence satisfies never
  }
}

export function formatWeekly(days: readonly number[], timeOfDay: string): string {
  const time = formatTimeOfDay(timeOfDay)
  const mode = repeatModeOfDays(days)
  if (mode === 'daily') return t('Daily at {time}', { time })
  if (mode === 'weekdays') return t('Weekdays at {time}', { time })
  // Indexed by the day's number, so the days are put in the locale's order first and then looked
  // up.
  const names = weekdayShortNames(i18n.locale)
  return t('{days} at {time}', {
    days: inWeekOrder(days, i18n.locale)
      .map((day) => names[day])
      .join(', '),
    time,
  })
}

/**
 * The status comes first, so a disabled schedule whose run is still going shows as running. An
 * enabled schedule with neither a retry nor a next run is labelled as paused.
 */
export function formatNextRun({ lastStatus, enabled, nextRunAt, retryAt }: Schedule): string {
  if (lastStatus === 'running') return t('Running now')
  if (lastStatus === 'waiting-for-approval') return t('Waiting for approval')
  // A failed run is retried first, even if the next regular run is due earlier.
  const next = retryAt ?? nextRunAt
  return enabled && next ? t('Next: {time}', { time: formatDateTime(next) }) : t('Paused')
}
