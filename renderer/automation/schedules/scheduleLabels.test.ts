/*
 * Checks which time `formatNextRun` shows if a schedule has a regular next run, a retry or both.
 * The retry wins whether it comes before or after the regular run.
 */
import { expect, it } from 'vitest'
import { normalizeScheduleAutomation, type Schedule } from '../../contracts/records/automation/schedule.ts'
import { formatDateTime } from './localTime.ts'
import { formatNextRun } from './scheduleLabels.ts'

const [EARLIER, LATER] = ['2026-05-04T10:00:00.000Z', '2026-05-04T10:40:00.000Z']

it.each<[string, Partial<Schedule>, string]>([
  ['the retry, if a run is overdue', { nextRunAt: EARLIER, retryAt: LATER }, LATER],
  ['the retry, if it comes before the next run', { nextRunAt: LATER, retryAt: EARLIER }, EARLIER],
  ['the last retry of a schedule that runs once', { nextRunAt: null, retryAt: LATER }, LATER],
  ['the next run', { nextRunAt: LATER }, LATER],
])('shows when a schedule runs next: %s', (_what, times, next) => {
  // The status must be neither running nor waiting for approval, since those labels replace the
  // time.
  const schedule: Schedule = {
    id: 'id',
    name: 'Check',
    prompt: 'Check',
    agentKind: 'any',
    projectId: null,
    config: { model: 'one' },
    recurrence: { kind: 'hourly', minute: 0 },
    automation: normalizeScheduleAutomation(undefined),
    enabled: true,
    nextRunAt: null,
    lastStatus: 'failed',
    ...times,
  }
  // Uses the same formatter as the label, so the result doesn't depend on the machine's time zone.
  expect(formatNextRun(schedule)).toBe(`Next: ${formatDateTime(next)}`)
})
