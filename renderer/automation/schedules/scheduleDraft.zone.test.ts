/*
 * Checks that a stored schedule survives being opened as a draft and saved, that invalid
 * automation settings lead to the right error key, and that the preview of the next run reacts to
 * edits. The tests get their drafts from `draftOf`, which converts a complete schedule and then
 * applies edits, much as a user would make them in the form.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleRecurrence,
} from '../../contracts/records/automation/schedule.ts'
import { previewNextRun } from './previewNextRun.ts'
import {
  automationErrorKey,
  draftToSchedulePayload,
  scheduleToDraft,
  type ScheduleDraft,
} from './scheduleDraft.ts'

// Restores the real time zone, which one of the tests replaces.
afterEach(() => vi.unstubAllEnvs())

/**
 * Has the shape of a saved payload, without `id` and `nextRunAt`, so that a round trip can be
 * compared with it directly.
 */
const task = {
  name: 'Check',
  prompt: 'Check',
  agentKind: 'any',
  projectId: null,
  config: { model: 'one', effort: 'low', approvalPolicy: 'auto' },
  recurrence: { kind: 'hourly', minute: 0 } as ScheduleRecurrence,
  automation: normalizeScheduleAutomation(undefined),
  enabled: true,
}
/**
 * `stored` changes the schedule before it is converted, `edits` change the draft afterwards. An
 * edited draft thus still holds the stored values in its `original...` fields.
 */
const draftOf = (stored: Partial<Schedule>, edits: Partial<ScheduleDraft> = {}) => ({
  ...scheduleToDraft({ ...task, id: 'id', nextRunAt: null, ...stored }),
  ...edits,
})

it.each<[string, ScheduleRecurrence]>([
  ['once', { kind: 'once', runAt: '2026-10-25T01:30:00.000Z' }], // The second 02:30 that night.
  ['hourly', { kind: 'hourly', minute: 7 }],
  ['interval', { kind: 'interval', every: 36, unit: 'hours' }],
  ['cron', { kind: 'cron', expression: '*/5 9 * * 1', timeZone: 'Asia/Tokyo' }],
  ['daily', { kind: 'weekly', days: [0, 1, 2, 3, 4, 5, 6], time: '08:07', timeZone: 'UTC' }],
  ['weekdays', { kind: 'weekly', days: [1, 2, 3, 4, 5], time: '08:00' }],
  ['weekly', { kind: 'weekly', days: [0], time: '23:45', timeZone: 'UTC' }],
  ['custom', { kind: 'weekly', days: [5, 4, 3, 2, 1], time: '08:00' }],
])('opens a schedule with the repeat mode "%s", and saves it unchanged', (repeatMode, recurrence) => {
  // Must come before the draft is created, because the conversion already uses local time. The
  // first case needs a zone in which 02:30 occurs twice that night.
  vi.stubEnv('TZ', 'Europe/Berlin')
  const draft = draftOf({ recurrence })
  expect(draft.repeatMode).toBe(repeatMode)
  // The strict comparison also rejects keys that are set to undefined, so a schedule without a
  // time zone must be saved without that key.
  expect(draftToSchedulePayload(draft)).toStrictEqual({ ...task, recurrence })
})

it.each([123, 1, 86_399])('saves a time limit of %i seconds unchanged', (maxRuntimeSeconds) => {
  const automation = normalizeScheduleAutomation({
    maxRuntimeSeconds,
    mode: { kind: 'heartbeat', targetThreadId: 'thread' },
    retryPolicy: { kind: 'exponential', maxAttempts: 6, initialDelaySeconds: 5, maxDelaySeconds: 50 },
    completionPolicy: { kind: 'ai-evaluated', stopWhen: 'Green', confidenceThreshold: 0.29 },
  })
  const draft = draftOf({ automation })
  // In floating point, 0.29 * 100 is slightly less than 29, so the text would be long without
  // rounding.
  expect(draft.completionConfidencePercent).toBe('29')
  expect(draftToSchedulePayload(draft).automation).toEqual(automation)
})

it("keeps a schedule's model and permissions when its effort changes", () => {
  // A new effort drops the stored configuration. The approval policy is still there because the
  // draft carries it separately.
  expect(draftToSchedulePayload(draftOf({}, { effort: 'high' })).config).toEqual({
    model: 'one',
    effort: 'high',
    approvalPolicy: 'auto',
  })
})

/**
 * Settles the mode and its thread, so that only the completion settings can cause an error.
 */
const judged = {
  automationMode: 'heartbeat',
  heartbeatTargetThreadId: 'thread',
  completionKind: 'ai-evaluated',
} as const

it.each<[string, Partial<ScheduleDraft>, string]>([
  ['an empty time limit', { maxRuntimeMinutes: '' }, 'time-limit'],
  ['a fraction as the number of runs', { maxIterations: '1.5' }, 'iterations'],
  ['no thread to continue', { automationMode: 'heartbeat' }, 'target'],
  [
    'a longest retry delay below the first one',
    { retryKind: 'exponential', retryInitialDelaySeconds: '300', retryMaxDelaySeconds: '30' },
    'retry-ceiling',
  ],
  ['no retry delay', { retryKind: 'fixed', retryDelaySeconds: '' }, 'retry'],
  ['a blank stop condition', { ...judged, stopWhen: ' ' }, 'completion'],
  [
    'a stop condition without a confidence',
    { ...judged, stopWhen: 'Green', completionConfidencePercent: '' },
    'completion',
  ],
])('a schedule with %s has the error $2', (_name, edits, key) => {
  expect(automationErrorKey(draftOf({}, edits))).toBe(key)
})

it('ignores an incomplete stop condition in a schedule that starts a new thread each time', () => {
  // The stop condition is blank here, but a save in this mode replaces the completion policy with
  // `none` before the schema sees it.
  expect(automationErrorKey(draftOf({}, { ...judged, automationMode: 'new-thread' }))).toBeNull()
})

describe('the preview of the next run', () => {
  const at = (time: string) => `2026-01-05T${time}:00.000Z`
  const interval: Partial<Schedule> = {
    recurrence: { kind: 'interval', every: 30, unit: 'minutes' },
    nextRunAt: at('10:00'),
  }
  const local: Partial<Schedule> = {
    recurrence: { kind: 'weekly', days: [1], time: '20:00' },
    nextRunAt: at('17:00'),
  }

  it.each<[string, Partial<Schedule>, Partial<ScheduleDraft>, object]>([
    ['keeps the stored times of an interval', interval, {}, { nextRunAt: at('11:30') }],
    ['starts a changed interval now', interval, { intervalEvery: '5' }, { nextRunAt: at('11:15') }],
    ['uses the time that the host has calculated', local, {}, { nextRunAt: at('17:00') }],
    [
      'lets the host calculate the time of a changed schedule',
      local,
      { time: '21:00' },
      { nextRunAt: null, nextRunIsDesktopCalculated: true },
    ],
    [
      'accepts a time in the past',
      {},
      { repeatMode: 'once', runAt: '2020-01-01T10:00' },
      { recurrenceIsValid: true, nextRunAt: null },
    ],
    ['refuses an empty date', {}, { repeatMode: 'once', runAt: '' }, { recurrenceIsValid: false }],
    ['refuses a schedule without days', {}, { repeatMode: 'custom', days: [] }, { recurrenceIsValid: false }],
    [
      'refuses 30 February',
      {},
      { repeatMode: 'cron', cronExpression: '0 0 30 2 *' },
      { recurrenceIsValid: false },
    ],
  ])('%s', (_name, stored, edits, preview) => {
    // The clock stands at 11:10. An untouched interval continues from 10:00 in steps of 30
    // minutes, so 11:30 is next, while one changed to 5 minutes counts from now and gives 11:15.
    expect(previewNextRun(draftOf(stored, edits), Date.parse(at('11:10')))).toMatchObject(preview)
  })
})
