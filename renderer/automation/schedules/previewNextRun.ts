import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { ScheduleRecurrenceSchema } from '../../contracts/records/automation/schedule.ts'
import { computeNextRunAt, nextIntervalRunAfter } from '../../contracts/schedule/nextRun.ts'
import { DEVICE_LOCAL, draftToRecurrence, type ScheduleDraft } from './scheduleDraft.ts'

export type NextRunPreview = {
  recurrenceIsValid: boolean
  nextRunAt: string | null
  /**
   * Whether the schedule will run, but only the host can calculate when, because it uses the host's local
   * time.
   */
  nextRunIsDesktopCalculated: boolean
}

export const CRON_MAX_LENGTH = 120

const INVALID: NextRunPreview = {
  recurrenceIsValid: false,
  nextRunAt: null,
  nextRunIsDesktopCalculated: false,
}
const valid = (nextRunAt: string | null) => ({ ...INVALID, recurrenceIsValid: true, nextRunAt })

/** Returns when the host would next run the schedule if the user saved it now. */
export function previewNextRun(draft: ScheduleDraft, now: number = Date.now()): NextRunPreview {
  const { originalRecurrence: stored, currentNextRunAt } = draft
  if (draft.repeatMode === 'cron' && draft.cronExpression.length > CRON_MAX_LENGTH) return INVALID
  try {
    const recurrence = ScheduleRecurrenceSchema.parse(draftToRecurrence(draft))
    const storedNextRun = isSameData(recurrence, stored) ? currentNextRunAt : null
    if (recurrence.kind === 'weekly' && draft.timeZone === DEVICE_LOCAL) {
      return { ...valid(storedNextRun), nextRunIsDesktopCalculated: storedNextRun === null }
    }
    if (recurrence.kind !== 'interval' || !storedNextRun) return valid(computeNextRunAt(recurrence, now))
    const anchor = Date.parse(storedNextRun)
    return valid(anchor > now ? storedNextRun : nextIntervalRunAfter(recurrence, anchor, now))
  } catch {
    return INVALID
  }
}
