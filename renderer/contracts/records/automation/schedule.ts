import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { isFiveFieldNumericCron, isValidIanaTimeZone, normalizeCronExpression } from '../../schedule/cron.ts'

/* Agent runs that a host starts on a schedule. Times are ISO strings, and weekdays count from Sunday = 0. */

const timeZone = lazy(() => z.string().refine(isValidIanaTimeZone, 'must be an IANA time zone'))

export const ScheduleRecurrenceSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('once'),
      runAt: z.string().refine((value) => !Number.isNaN(Date.parse(value)), 'must be a time'),
    }),
    z.object({ kind: z.literal('hourly'), minute: z.int().min(0).max(59) }),
    z.object({
      kind: z.literal('interval'),
      every: z.number().min(1),
      unit: z.enum(['minutes', 'hours', 'days']),
    }),
    z.object({
      kind: z.literal('cron'),
      expression: textUnits(1, 120).refine(
        (expression) => isFiveFieldNumericCron(normalizeCronExpression(expression)),
        'must have five numeric fields',
      ),
      timeZone,
    }),
    z.object({
      kind: z.literal('weekly'),
      days: z.array(z.int().min(0).max(6)).min(1),
      time: z.string().regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/),
      /** The time zone of the schedule. By default, the host's local time. */
      timeZone: timeZone.optional(),
    }),
  ]),
)
export type ScheduleRecurrence = z.infer<typeof ScheduleRecurrenceSchema>

const attempts = lazy(() => z.int().min(2).max(6))
const delaySeconds = lazy(() => z.number().min(1).max(3600))

/** The limits of a run, and what happens if it fails, is late or has reached its goal. */
export const ScheduleAutomationSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    mode: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('new-thread') }),
      /** All runs of the schedule continue in the same thread. */
      z.object({ kind: z.literal('heartbeat'), targetThreadId: nonEmpty }),
    ]),
    maxRuntimeSeconds: z.number().min(1).max(86_400),
    maxIterations: z.int().min(1).max(100).nullable(),
    stopOnError: flag,
    misfirePolicy: z.enum(['skip', 'coalesce', 'run-latest']),
    retryPolicy: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('none') }),
      z.object({ kind: z.literal('fixed'), maxAttempts: attempts, delaySeconds }),
      z
        .object({
          kind: z.literal('exponential'),
          maxAttempts: attempts,
          initialDelaySeconds: delaySeconds,
          maxDelaySeconds: delaySeconds,
        })
        .refine((retry) => retry.maxDelaySeconds >= retry.initialDelaySeconds, {
          path: ['maxDelaySeconds'],
          message: 'must not be below the first delay',
        }),
    ]),
    completionPolicy: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('none') }),
      z.object({
        kind: z.literal('ai-evaluated'),
        stopWhen: textUnits(1, 2000),
        confidenceThreshold: z.number().min(0).max(1),
      }),
    ]),
  }),
)
export type ScheduleAutomation = z.infer<typeof ScheduleAutomationSchema>

const DEFAULT_SCHEDULE_AUTOMATION: ScheduleAutomation = {
  version: 1,
  mode: { kind: 'new-thread' },
  maxRuntimeSeconds: 3600,
  maxIterations: null,
  stopOnError: true,
  // Runs the schedule once after missed times, because the computer is often asleep at the scheduled time,
  // and the user still wants the result after waking it.
  misfirePolicy: 'coalesce',
  retryPolicy: { kind: 'none' },
  completionPolicy: { kind: 'none' },
}

/**
 * Completes the policy of a schedule that was stored before some parts of it existed. An invalid part is
 * replaced by its default, so that one bad value doesn't discard the others.
 */
export function normalizeScheduleAutomation(stored: unknown): ScheduleAutomation {
  if (typeof stored !== 'object' || stored === null) return DEFAULT_SCHEDULE_AUTOMATION
  const { shape } = ScheduleAutomationSchema
  const automation: Record<string, unknown> = { ...DEFAULT_SCHEDULE_AUTOMATION }
  for (const [member, schema] of Object.entries(shape)) {
    const parsed = schema.safeParse((stored as Record<string, unknown>)[member])
    if (parsed.success) automation[member] = parsed.data
  }
  return automation as ScheduleAutomation
}

const agentConfig = () => z.looseObject({ model: text, effort: text.optional(), fast: flag.optional() })

const task = () => ({
  name: nonEmpty,
  prompt: nonEmpty,
  agentKind: nonEmpty,
  /** Null means the host's home project, for work outside any folder. */
  projectId: nonEmpty.nullable(),
  config: agentConfig(),
  recurrence: ScheduleRecurrenceSchema,
  enabled: flag,
})

/** The part of a schedule that the user sets. */
export const ScheduleTaskSchema = lazy(() => z.object({ ...task(), automation: ScheduleAutomationSchema }))
export type ScheduleTask = z.infer<typeof ScheduleTaskSchema>

export const ScheduleRunStatusSchema = lazy(() =>
  z.enum(['running', 'waiting-for-approval', 'succeeded', 'failed', 'cancelled', 'skipped', 'interrupted']),
)
export type ScheduleRunStatus = z.infer<typeof ScheduleRunStatusSchema>

export const ScheduleSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    ...task(),
    /** The limits of the runs. Missing or incomplete in older schedules. */
    automation: z.unknown().transform(normalizeScheduleAutomation).optional(),
    nextRunAt: text.nullable(),
    /** When the failed run will be retried. */
    retryAt: text.optional(),
    lastStatus: ScheduleRunStatusSchema.nullish(),
    lastError: text.nullish(),
  }),
)
export type Schedule = z.infer<typeof ScheduleSchema>

export const ScheduleRunResultSchema = lazy(() =>
  z.object({
    unread: flag,
    archivedAt: text.nullable(),
    severity: z.enum(['error', 'warning', 'info']).optional(),
    stopReason: text.optional(),
    /** Whether the schedule was paused, so that no further runs start until the user resumes it. */
    pausedSchedule: flag.optional(),
    summary: text.optional(),
    changedFiles: z.array(text).default([]),
    completionEvaluation: z
      .object({ condition: text, reason: text, confidence: z.number().min(0).max(1) })
      .optional(),
  }),
)
export type ScheduleRunResult = z.infer<typeof ScheduleRunResultSchema>

export const ScheduleRunSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    scheduleId: nonEmpty,
    status: ScheduleRunStatusSchema,
    startedAt: text,
    threadId: text.optional(),
    attempt: z.int().optional(),
    iteration: z.int().optional(),
    error: text.optional(),
    summary: text.optional(),
    /** Absent while the run has no result yet. */
    result: ScheduleRunResultSchema.optional(),
  }),
)
export type ScheduleRun = z.infer<typeof ScheduleRunSchema>

export const ScheduleRunQuerySchema = lazy(() =>
  z.object({
    filter: z.enum(['unread', 'all', 'archived']),
    search: nonEmpty.optional(),
    limit: z.int().min(1).max(200).default(50),
    /** Start time and id of the last run that the client already has, joined by "|". */
    cursor: nonEmpty.optional(),
  }),
)
export type ScheduleRunQuery = z.input<typeof ScheduleRunQuerySchema>

export const ScheduleRunStateChangeSchema = lazy(() =>
  z.union([z.strictObject({ id: nonEmpty, unread: flag }), z.strictObject({ id: nonEmpty, archived: flag })]),
)
export type ScheduleRunStateChange = z.infer<typeof ScheduleRunStateChangeSchema>

export const AutomationsSnapshotSchema = lazy(() =>
  z.object({
    schedules: z.array(ScheduleSchema),
    runs: z.array(ScheduleRunSchema),
    unreadCount: z.int().min(0),
  }),
)
export type AutomationsSnapshot = z.infer<typeof AutomationsSnapshotSchema>
