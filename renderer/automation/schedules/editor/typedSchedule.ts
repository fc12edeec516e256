/*
 * Declares the shape in which unsaved schedule edits are kept: a Zod schema for the draft, and a
 * typed form that stores the starting draft, the changes to it and the state of its creation
 * command. The draft schema is used twice, whole and partial.
 */
import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { ScheduleRecurrenceSchema, ScheduleSchema } from '../../../contracts/records/automation/schedule.ts'
import { ThreadConfigSchema } from '../../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'
import type { Creation } from '../createScheduleCommands.ts'
import type { ScheduleDraft } from '../scheduleDraft.ts'

/**
 * Amounts that the user types, such as intervalEvery or maxRuntimeMinutes, are text, so an empty
 * or half-typed field still fits. Weekdays in days run from 0 to 6; a 7 is rejected. A field added
 * to ScheduleDraft needs an entry here too, because z.object drops the keys it doesn't know.
 */
const DraftSchema = lazy(() =>
  z.object({
    id: text.optional(),
    name: text,
    prompt: text,
    enabled: flag,
    projectId: text.nullable(),
    agentKind: text,
    model: text,
    effort: text,
    fast: flag,
    permissions: ThreadConfigSchema.pick({
      approvalPolicy: true,
      sandboxMode: true,
      approvalsReviewer: true,
    }).partial(),
    repeatMode: z.enum(['hourly', 'interval', 'daily', 'weekdays', 'weekly', 'custom', 'cron', 'once']),
    days: z.array(z.int().min(0).max(6)),
    time: text,
    timeZone: text,
    intervalEvery: text,
    intervalUnit: z.enum(['minutes', 'hours', 'days']),
    cronExpression: text,
    runAt: text,
    originalConfig: ScheduleSchema.shape.config.nullable(),
    originalAgentKind: text.nullable(),
    originalRecurrence: ScheduleRecurrenceSchema.nullable(),
    currentNextRunAt: text.nullable(),
    automationMode: z.enum(['new-thread', 'heartbeat']),
    heartbeatTargetThreadId: text,
    maxRuntimeMinutes: text,
    maxIterations: text,
    stopOnError: flag,
    misfirePolicy: z.enum(['skip', 'coalesce', 'run-latest']),
    retryKind: z.enum(['none', 'fixed', 'exponential']),
    retryMaxAttempts: text,
    retryDelaySeconds: text,
    retryInitialDelaySeconds: text,
    retryMaxDelaySeconds: text,
    completionKind: z.enum(['none', 'ai-evaluated']),
    stopWhen: text,
    completionConfidencePercent: text,
  }),
)

/**
 * initial is a whole draft, while changes may hold just some of its fields, which is why their
 * schema is partial.
 */
type TypedSchedule = {
  initial: ScheduleDraft
  changes: Partial<ScheduleDraft>
  enabled?: boolean | undefined
  creation: Creation
}

/** Keeps what the user has typed into the schedule editor but not saved. Keyed by host. */
export const typedSchedule = createTypedForm<TypedSchedule>(
  'schedule',
  lazy(() =>
    z.object({
      initial: DraftSchema,
      changes: DraftSchema.partial(),
      enabled: flag.optional(),
      creation: z.object({ commandId: text, wasTried: flag }),
    }),
  ),
)
