/*
 * Converts between a stored schedule and the flat, mostly textual state of an editor form.
 * `scheduleToDraft` lays a schedule's recurrence and automation over the defaults of
 * `createScheduleDraft`, and `draftToSchedulePayload` goes the other way, parsing the texts into
 * numbers only then. The `original...` fields carry stored values along, so that a save can tell
 * edited parts from untouched ones. `automationErrorKey` converts a draft just as a save does and
 * hands the result to the schema, so the automation that is checked is the one that would be sent.
 */
import { resolveEffort } from '../../agents/modelOptions.ts'
import { normalizeProviderModelConfig } from '../../agents/providerManifest.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  normalizeScheduleAutomation,
  ScheduleAutomationSchema,
  type Schedule,
  type ScheduleAutomation,
  type ScheduleRecurrence,
  type ScheduleTask,
} from '../../contracts/records/automation/schedule.ts'
import { type ThreadConfig, ThreadConfigSchema } from '../../contracts/records/threads/threadConfig.ts'
import { deviceTimeZone, toDateTimeLocalValue } from './localTime.ts'

/**
 * `daily`, `weekdays`, `weekly` and `custom` are all stored as a `weekly` recurrence and differ
 * only in their days. The other modes have a recurrence kind of the same name.
 */
export type ScheduleRepeatMode =
  | 'hourly'
  | 'interval'
  | 'daily'
  | 'weekdays'
  | 'weekly'
  | 'custom'
  | 'cron'
  | 'once'

export type SchedulePermissions = Pick<ThreadConfig, 'approvalPolicy' | 'sandboxMode' | 'approvalsReviewer'>

/**
 * The state of the schedule editor. Numbers are stored as text, so that they aren't corrected while the user
 * types.
 */
export type ScheduleDraft = ReturnType<typeof automationToForm> & {
  /** Set only for a stored schedule. */
  id?: string
  name: string
  prompt: string
  enabled: boolean
  projectId: string | null
  agentKind: string
  model: string
  effort: string
  fast: boolean
  /** The permissions that the user has selected. `scheduledPolicy` determines those of all other schedules. */
  permissions: SchedulePermissions
  repeatMode: ScheduleRepeatMode
  /**
   * Numbers from 0 to 6, with 1 to 5 as the weekdays. The modes `daily` and `weekdays` ignore this
   * field.
   */
  days: number[]
  /**
   * Written as `HH:mm`. The hourly mode uses only the minutes.
   */
  time: string
  timeZone: string
  intervalEvery: string
  intervalUnit: Extract<ScheduleRecurrence, { kind: 'interval' }>['unit']
  cronExpression: string
  /**
   * A local date and time without a zone, so its meaning depends on the device's time zone.
   */
  runAt: string
  /**
   * Kept whole, because the form edits only some of its settings.
   */
  originalConfig: Schedule['config'] | null
  originalAgentKind: string | null
  originalRecurrence: ScheduleRecurrence | null
  currentNextRunAt: string | null
}

export type AutomationErrorKey =
  | 'time-limit'
  | 'iterations'
  | 'target'
  | 'retry-ceiling'
  | 'retry'
  | 'completion'

/** Used as the time zone of schedules that follow the host's local time. */
export const DEVICE_LOCAL = 'device-local'

/**
 * Handed out without a copy to new drafts and by `daysForRepeatMode`, so it must not be mutated.
 * Its order matters too, because `repeatModeOfDays` compares it as joined text.
 */
const WEEKDAYS = [1, 2, 3, 4, 5]

/**
 * Without an agent, the kind, model and effort stay empty, and `canSaveScheduleDraft` refuses the
 * draft until an agent and a model are set.
 */
export function createScheduleDraft(agent: AgentStatus | undefined): ScheduleDraft {
  const model = agent?.capabilities.models[0]?.id ?? ''
  return {
    name: '',
    prompt: '',
    enabled: true,
    projectId: null,
    agentKind: agent?.kind ?? '',
    model,
    effort: agent ? resolveEffort(agent.capabilities, model) : '',
    fast: false,
    permissions: {},
    repeatMode: 'weekdays',
    days: WEEKDAYS,
    time: '08:00',
    timeZone: deviceTimeZone(),
    intervalEvery: '30',
    intervalUnit: 'minutes',
    cronExpression: '0 9 * * 1-5',
    runAt: toDateTimeLocalValue(Date.now() + 3_600_000),
    originalConfig: null,
    originalAgentKind: null,
    originalRecurrence: null,
    currentNextRunAt: null,
    ...automationToForm(normalizeScheduleAutomation(undefined)),
  }
}

/**
 * A key in `fields` replaces the default even if its value is undefined, so callers should leave
 * out what they don't want to set.
 */
export function presetScheduleDraft(
  agent: AgentStatus | undefined,
  fields: Partial<ScheduleDraft>,
): ScheduleDraft {
  return { ...createScheduleDraft(agent), ...fields }
}

/**
 * Passes no agent, because the agent's kind, model and effort are all taken from the schedule.
 */
export function scheduleToDraft(schedule: Schedule): ScheduleDraft {
  const { id, name, prompt, enabled, projectId, agentKind, config, recurrence } = schedule
  // The form gets the normalized model, while `originalConfig` keeps the stored one. If the two
  // differ, a save treats the model as changed.
  const { model, fast = false } = normalizeProviderModelConfig(agentKind, config, [])
  return presetScheduleDraft(undefined, {
    id,
    name,
    prompt,
    enabled,
    projectId,
    agentKind,
    model,
    fast,
    effort: config.effort ?? '',
    permissions: permissionsOf(config),
    originalConfig: config,
    originalAgentKind: agentKind,
    originalRecurrence: recurrence,
    currentNextRunAt: schedule.nextRunAt,
    ...recurrenceToForm(recurrence),
    ...automationToForm(normalizeScheduleAutomation(schedule.automation)),
  })
}

/**
 * A configuration that doesn't match the schema yields no permissions instead of an exception.
 * Unset permissions are left out, not set to undefined, because a save spreads the result over the
 * stored configuration and would overwrite its values.
 */
function permissionsOf(config: Schedule['config']): SchedulePermissions {
  const { approvalPolicy, sandboxMode, approvalsReviewer } = ThreadConfigSchema.safeParse(config).data ?? {}
  return {
    ...(approvalPolicy && { approvalPolicy }),
    ...(sandboxMode && { sandboxMode }),
    ...(approvalsReviewer && { approvalsReviewer }),
  }
}

/**
 * Returns only the fields that belong to the recurrence's kind. The others keep their defaults, so
 * the form has usable values if the user switches to another mode.
 */
function recurrenceToForm(recurrence: ScheduleRecurrence): Partial<ScheduleDraft> {
  switch (recurrence.kind) {
    case 'once':
      return { repeatMode: 'once', runAt: toDateTimeLocalValue(Date.parse(recurrence.runAt)) }
    case 'hourly':
      // Minute 7 becomes `00:07`, from which `draftToRecurrence` cuts the minutes out again.
      return { repeatMode: 'hourly', time: `00:${String(recurrence.minute).padStart(2, '0')}` }
    case 'interval':
      return {
        repeatMode: 'interval',
        intervalEvery: String(recurrence.every),
        intervalUnit: recurrence.unit,
      }
    case 'cron':
      return { repeatMode: 'cron', cronExpression: recurrence.expression, timeZone: recurrence.timeZone }
    case 'weekly': {
      const { days, time, timeZone = DEVICE_LOCAL } = recurrence
      return { repeatMode: repeatModeOfDays(days), days, time, timeZone }
    }
    default:
      // Fails to compile if a new kind of recurrence has no case here.
      return recurrence satisfies never
  }
}

/**
 * Seven days count as `daily` in any order, but `weekdays` needs the exact order 1 to 5. The days
 * 5, 4, 3, 2, 1 are therefore `custom`, and a save keeps their order. An empty list is `custom` as
 * well.
 */
export function repeatModeOfDays(days: readonly number[]): ScheduleRepeatMode {
  if (days.length === 7) return 'daily'
  if (days.join() === WEEKDAYS.join()) return 'weekdays'
  return days.length === 1 ? 'weekly' : 'custom'
}

/**
 * The return type also defines these fields of `ScheduleDraft`. Settings of a kind that isn't
 * selected get defaults, so that switching shows filled fields. Rounding hides binary fractions
 * but must stay fine enough to restore the seconds: 1 second becomes 0.0167 minutes, which is
 * 1.002 seconds on the way back and is rounded to 1.
 */
function automationToForm({
  mode,
  retryPolicy: retry,
  completionPolicy: completion,
  ...rest
}: ScheduleAutomation) {
  const isJudged = completion.kind === 'ai-evaluated'
  return {
    automationMode: mode.kind,
    heartbeatTargetThreadId: mode.kind === 'heartbeat' ? mode.targetThreadId : '',
    maxRuntimeMinutes: String(rounded(rest.maxRuntimeSeconds / 60, 4)),
    maxIterations: String(rest.maxIterations ?? ''),
    stopOnError: rest.stopOnError,
    misfirePolicy: rest.misfirePolicy,
    retryKind: retry.kind,
    retryMaxAttempts: String(retry.kind === 'none' ? 3 : retry.maxAttempts),
    retryDelaySeconds: String(retry.kind === 'fixed' ? retry.delaySeconds : 60),
    retryInitialDelaySeconds: String(retry.kind === 'exponential' ? retry.initialDelaySeconds : 30),
    retryMaxDelaySeconds: String(retry.kind === 'exponential' ? retry.maxDelaySeconds : 300),
    completionKind: completion.kind,
    stopWhen: isJudged ? completion.stopWhen : '',
    completionConfidencePercent: String(isJudged ? rounded(completion.confidenceThreshold * 100, 2) : 80),
  }
}

/** Throws if a date is invalid. */
export function draftToSchedulePayload(draft: ScheduleDraft): ScheduleTask {
  const { agentKind, projectId, enabled, model, effort, fast, originalConfig: stored } = draft
  // If the user selects another agent, model, effort or speed, drop the rest of the stored configuration,
  // which only applies to the old selection.
  const isSameChoice =
    agentKind === draft.originalAgentKind &&
    stored?.model === model &&
    (stored.effort ?? '') === effort &&
    (stored.fast ?? false) === fast
  // Leaving out an empty effort or a disabled `fast` can't bring back an old value, because the
  // stored configuration is spread only if both still match. The permissions come last, so they
  // survive a change of model or effort.
  return {
    name: draft.name.trim(),
    prompt: draft.prompt.trim(),
    agentKind,
    projectId,
    enabled,
    config: {
      ...(isSameChoice && stored),
      model,
      ...(effort && { effort }),
      ...(fast && { fast }),
      ...draft.permissions,
    },
    recurrence: draftToRecurrence(draft),
    automation: draftToAutomation(draft),
  }
}

/** Throws if a date is invalid. */
export function draftToRecurrence(draft: ScheduleDraft): ScheduleRecurrence {
  const { time } = draft
  // An omitted time zone means the host's local time. A cron recurrence can't omit it, so it falls
  // back to this device's zone.
  const timeZone = draft.timeZone === DEVICE_LOCAL ? undefined : draft.timeZone
  switch (draft.repeatMode) {
    case 'once':
      return { kind: 'once', runAt: instantOf(draft) }
    case 'hourly':
      return { kind: 'hourly', minute: Number(time.slice(3, 5)) }
    case 'interval':
      return { kind: 'interval', every: numberIn(draft.intervalEvery), unit: draft.intervalUnit }
    case 'cron':
      return { kind: 'cron', expression: draft.cronExpression.trim(), timeZone: timeZone ?? deviceTimeZone() }
    default:
      return { kind: 'weekly', days: daysForRepeatMode(draft), time, ...(timeZone && { timeZone }) }
  }
}

/**
 * Returns the time of a single run. If the user hasn't changed it, returns the stored time: when clocks are
 * set back, the field can't distinguish the two passes of the repeated hour.
 */
function instantOf({ runAt, originalRecurrence: stored }: ScheduleDraft): string {
  // In Berlin, 00:30 and 01:30 UTC on 25 October 2026 both read 02:30. Parsing that text yields
  // the first, so an untouched second pass would move by an hour.
  const isUntouched = stored?.kind === 'once' && toDateTimeLocalValue(Date.parse(stored.runAt)) === runAt
  return isUntouched ? stored.runAt : new Date(runAt).toISOString()
}

/**
 * For `weekly`, only the first day counts, or day 1 if there is none. A `custom` list is returned
 * as it is, even if empty.
 */
export function daysForRepeatMode({ repeatMode, days }: ScheduleDraft): number[] {
  if (repeatMode === 'daily') return [0, ...WEEKDAYS, 6]
  if (repeatMode === 'weekdays') return WEEKDAYS
  return repeatMode === 'weekly' ? [days[0] ?? 1] : days
}

/**
 * Doesn't validate: an empty number field becomes NaN, which is left for the schema to reject. A
 * stop condition is dropped unless the mode is `heartbeat`, so leftovers in hidden settings can't
 * block a save.
 */
function draftToAutomation(draft: ScheduleDraft): ScheduleAutomation {
  const isHeartbeat = draft.automationMode === 'heartbeat'
  const confidenceThreshold = rounded(numberIn(draft.completionConfidencePercent) / 100, 4)
  return {
    version: 1,
    mode: isHeartbeat
      ? { kind: 'heartbeat', targetThreadId: draft.heartbeatTargetThreadId }
      : { kind: 'new-thread' },
    maxRuntimeSeconds: Math.round(numberIn(draft.maxRuntimeMinutes) * 60),
    maxIterations: draft.maxIterations === '' ? null : numberIn(draft.maxIterations),
    stopOnError: draft.stopOnError,
    misfirePolicy: draft.misfirePolicy,
    retryPolicy: draftToRetryPolicy(draft),
    completionPolicy:
      isHeartbeat && draft.completionKind === 'ai-evaluated'
        ? { kind: 'ai-evaluated', stopWhen: draft.stopWhen.trim(), confidenceThreshold }
        : { kind: 'none' },
  }
}

/**
 * Takes only the fields of the selected kind, so a bad value left under another kind does no harm.
 */
function draftToRetryPolicy({ retryKind: kind, ...draft }: ScheduleDraft): ScheduleAutomation['retryPolicy'] {
  if (kind === 'none') return { kind }
  const maxAttempts = numberIn(draft.retryMaxAttempts)
  if (kind === 'fixed') return { kind, maxAttempts, delaySeconds: numberIn(draft.retryDelaySeconds) }
  const initialDelaySeconds = numberIn(draft.retryInitialDelaySeconds)
  return { kind, maxAttempts, initialDelaySeconds, maxDelaySeconds: numberIn(draft.retryMaxDelaySeconds) }
}

/** Returns the first error in the schedule's automation settings, if any. */
export function automationErrorKey(draft: ScheduleDraft): AutomationErrorKey | null {
  const [issue] = ScheduleAutomationSchema.safeParse(draftToAutomation(draft)).error?.issues ?? []
  if (!issue) return null
  // The first part of the path is the automation's top-level property, which is enough to choose a
  // message.
  switch (issue.path[0]) {
    case 'maxRuntimeSeconds':
      return 'time-limit'
    case 'maxIterations':
      return 'iterations'
    case 'mode':
      return 'target'
    case 'retryPolicy': {
      // The schema can also reject this delay for another reason, such as an empty field.
      // Comparing with NaN is false, so that case gets the general `retry` key.
      const isBelow = numberIn(draft.retryMaxDelaySeconds) < numberIn(draft.retryInitialDelaySeconds)
      return issue.path[1] === 'maxDelaySeconds' && isBelow ? 'retry-ceiling' : 'retry'
    }
    default:
      return 'completion'
  }
}

/**
 * Names and prompts that contain only spaces count as empty. The caller must check the recurrence,
 * because nothing here does.
 */
export function canSaveScheduleDraft(draft: ScheduleDraft, recurrenceIsValid: boolean): boolean {
  const isFilled = [draft.name.trim(), draft.prompt.trim(), draft.agentKind, draft.model].every(Boolean)
  return isFilled && recurrenceIsValid && isAutomationValid(draft)
}

const isAutomationValid = (draft: ScheduleDraft) => automationErrorKey(draft) === null

/** Returns NaN for an empty field, because `Number('')` is 0. */
const numberIn = (text: string) => (text.trim() === '' ? NaN : Number(text))
const rounded = (value: number, places: number) => Number(value.toFixed(places))
