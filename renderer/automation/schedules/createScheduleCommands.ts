import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleRun,
  type ScheduleRunStateChange,
  type ScheduleTask,
} from '../../contracts/records/automation/schedule.ts'
import { analyticsProviderKind } from '../../frame/telemetry/analyticsValues.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { threadConfigAnalyticsProperties } from '../../threads/actions/analytics/threadConfigAnalytics.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import type { AutomationsFeed } from './createAutomationsFeed.ts'
import { callScheduleProcedure, type ScheduleHostKey } from './scheduleHost.ts'

export type ScheduleCommands = ReturnType<typeof createScheduleCommands>

/** Identifies a new schedule across several attempts to save it, so that the host creates it only once. */
export type Creation = { commandId: string; wasTried: boolean }

type Options = {
  hostKey: ScheduleHostKey
  feed: AutomationsFeed
  agents: readonly AgentStatus[]
  showError: (text: string) => void
}

/**
 * Returns the functions that change a host's schedules. They never reject: after a failure, they show the
 * error and resolve to undefined.
 */
export function createScheduleCommands({ hostKey, feed, agents, showError }: Options) {
  async function attempt<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    showError('')
    try {
      return await work()
    } catch (error) {
      showError(translateErrorMessage(error))
      return undefined
    }
  }

  /**
   * Replaces the schedule in the list, or adds it if it isn't there yet. A poll may already have added a new
   * one.
   */
  function list(schedule: Schedule): Schedule {
    feed.setTasks((all) =>
      all.some(({ id }) => id === schedule.id)
        ? all.map((one) => (one.id === schedule.id ? schedule : one))
        : [...all, schedule],
    )
    return schedule
  }

  function track(event: string, task: Schedule | ScheduleTask, source: string): void {
    const capabilities = agents.find(({ kind }) => kind === task.agentKind)?.capabilities
    captureProductEvent(event, () => ({ ...scheduleAnalyticsProperties(task, capabilities), source }))
  }

  const update = async (id: string, task: ScheduleTask) =>
    list(await callScheduleProcedure(hostKey, 'updateSchedule', { id, task }))

  /** Reloads a schedule, because another window may have changed it. */
  async function readSchedule(id: string): Promise<Schedule | undefined> {
    await feed.refresh()
    return feed.store.getState().schedules.find((one) => one.id === id)
  }

  return {
    create: (task: ScheduleTask, source: 'editor' | 'preset', creation?: Creation) =>
      attempt(async () => {
        const created = await callScheduleProcedure(hostKey, 'createSchedule', {
          ...task,
          commandId: creation?.commandId,
        })
        // After a retry, the host may return the schedule created by an earlier attempt, so update it with
        // the latest input.
        const schedule = creation?.wasTried ? await update(created.id, task) : list(created)
        track('schedule.created', task, source)
        return schedule
      }),
    /** Applies the change to the latest version of the schedule. */
    update: (id: string, change: (stored: Schedule) => ScheduleTask, onGone: () => void) =>
      attempt(async () => {
        const stored = await readSchedule(id)
        if (!stored) {
          onGone()
          throw new Error(t('This schedule has been deleted. Save again to recreate it.'))
        }
        return update(id, change(stored))
      }),
    /**
     * Sends the schedule's stored fields unchanged, because converting them through the editor's form could
     * lose some.
     */
    toggleEnabled: ({ id, enabled }: Schedule) =>
      attempt(async () => {
        const schedule = await readSchedule(id)
        if (!schedule) return undefined
        const { name, prompt, agentKind, projectId, config, recurrence } = schedule
        const automation = normalizeScheduleAutomation(schedule.automation)
        const task = { name, prompt, agentKind, projectId, config, recurrence, automation }
        return update(id, { ...task, enabled: !enabled })
      }),
    runNow: (schedule: Schedule) =>
      attempt(async () => {
        list(await callScheduleProcedure(hostKey, 'runScheduleNow', { id: schedule.id }))
        track('schedule.run_requested', schedule, 'manual')
      }),
    remove: (id: string) =>
      attempt(async () => {
        await callScheduleProcedure(hostKey, 'deleteSchedule', { id })
        feed.setTasks((all) => all.filter((schedule) => schedule.id !== id))
        ignoreFailure(feed.refresh())
      }),
    changeRun: (change: ScheduleRunStateChange) =>
      attempt(async (): Promise<ScheduleRun> => {
        const run = await callScheduleProcedure(hostKey, 'updateScheduleRunState', change)
        if (!run) throw new Error(t("The result couldn't be updated."))
        await feed.refresh().catch(() => undefined) // The page shows this error separately.
        return run
      }),
    cancelRun: (id: string) =>
      attempt(async () => {
        const isCancelled = await callScheduleProcedure(hostKey, 'cancelScheduleRun', { id })
        if (!isCancelled) throw new Error(t("The run couldn't be cancelled. It may have ended already."))
        await feed.refresh().catch(() => undefined)
      }),
  }
}

function scheduleAnalyticsProperties(
  { agentKind, config, enabled, projectId, recurrence }: Schedule | ScheduleTask,
  capabilities: AgentStatus['capabilities'] | undefined,
) {
  return {
    ...threadConfigAnalyticsProperties({ agentKind, config, capabilities }),
    enabled,
    has_project: Boolean(projectId),
    provider: analyticsProviderKind(agentKind),
    recurrence: recurrence.kind,
  }
}
