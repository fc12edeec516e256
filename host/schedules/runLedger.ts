import { randomUUID } from 'node:crypto'
import type { ScheduleRunResult } from '../../renderer/contracts/records/automation/schedule.ts'
import type { RunAgents, RunEnd } from './performRun.ts'
import { retryDelayMs, unavailableDelayMs } from './policy.ts'
import type { ScheduleStore, StoredRun, StoredSchedule } from './scheduleStore.ts'

const PAUSED = { enabled: false, nextRunAt: null }

/**
 * Records each step of a scheduled run, in the run itself and in its schedule. Callers must put each step
 * into one transaction.
 */
export function createRunLedger(
  records: ScheduleStore,
  now: () => number,
  { isPlanUsedUp, putAway, isSeen }: Pick<RunAgents, 'isPlanUsedUp' | 'putAway' | 'isSeen'>,
) {
  function change(scheduleId: string, patch: Partial<StoredSchedule>): void {
    const schedule = records.schedule(scheduleId)
    if (schedule) records.saveSchedule({ ...schedule, ...patch })
  }

  function newRun(scheduleId: string, iteration: number, attempt: number): StoredRun {
    // Make the start time unique, because runs are sorted by it. A skipped run is recorded at the same moment
    // as the run that starts.
    const latest = Date.parse(records.runsOf(scheduleId, 1)[0]?.startedAt ?? '')
    const time = now()
    const startedAt = new Date(time === latest ? time + 1 : time).toISOString()
    return { id: randomUUID(), scheduleId, status: 'running', startedAt, iteration, attempt }
  }

  function addAttempt(
    { id, automation: { mode } }: StoredSchedule,
    iteration: number,
    attempt: number,
    replaces?: string,
  ): void {
    const threadId = mode.kind === 'heartbeat' ? mode.targetThreadId : randomUUID()
    records.saveRun({ ...newRun(id, iteration, attempt), threadId, phase: { kind: 'starting', replaces } })
    change(id, { lastStatus: 'running', lastError: undefined })
  }

  /** Counts the attempts at this run's task in which an agent could work, including this one. */
  function attemptsWithAgent({ scheduleId, iteration, attempt }: StoredRun): number {
    const unavailable = records
      .runsOf(scheduleId)
      .filter((run) => run.iteration === iteration && run.result?.stopReason === 'agent-unavailable')
    return attempt - unavailable.length
  }

  function closeRetry({ phase: _done, ...run }: StoredRun, stopReason: string | undefined): void {
    records.saveRun({ ...run, result: run.result && { ...run.result, stopReason } })
  }

  function archive(id: string): void {
    const run = records.run(id)
    if (run?.result)
      records.saveRun({ ...run, result: { ...run.result, archivedAt: new Date(now()).toISOString() } })
  }

  /**
   * Call when no more retries follow. If the first attempt failed because no agent was available, marks its
   * thread as done. Until then, the thread stays in the list to show that the task isn't finished.
   */
  function putFirstAttemptAway({ scheduleId, iteration }: StoredRun): void {
    const first = records.runsOf(scheduleId).find((run) => run.iteration === iteration && run.attempt === 1)
    if (first?.result?.stopReason === 'agent-unavailable' && first.result.archivedAt)
      putAway(first, first.result.archivedAt)
  }

  function cancelRetry(run: StoredRun, stopReason = 'retry-cancelled'): void {
    closeRetry(run, stopReason)
    const schedule = records.schedule(run.scheduleId)
    if (schedule && schedule.iterations >= (schedule.automation.maxIterations ?? Infinity))
      change(schedule.id, PAUSED)
  }

  return {
    open(schedule: StoredSchedule): void {
      change(schedule.id, { iterations: schedule.iterations + 1 })
      addAttempt(schedule, schedule.iterations + 1, 1)
    },

    skip({ id, iterations }: StoredSchedule, { isBusy }: { isBusy: boolean }): void {
      // A long run may keep many later ones from starting. Only mark the first skipped run as unread.
      const unread = !isBusy || records.runsOf(id, 1)[0]?.status !== 'skipped'
      const summary = isBusy
        ? 'The previous run was still in progress.'
        : 'The host was off or asleep when this was due.'
      const result = { ...resultOf({ status: 'skipped', stopReason: 'misfire-policy', summary }), unread }
      records.saveRun({ ...newRun(id, iterations + 1, 1), status: 'skipped', result })
      if (!isBusy) change(id, { lastStatus: 'skipped', lastError: undefined })
    },

    end({ phase: _done, ...run }: StoredRun, end: RunEnd): void {
      const { status, error, stopReason, isServiceLost } = end
      const ended: StoredRun = { ...run, status, error, result: resultOf(end) }
      // Runs are skipped as long as the thread waits for the user, perhaps all night. Only mark the first
      // skipped run as unread.
      const isRepeated = status === 'skipped' && records.runsOf(run.scheduleId, 2)[1]?.status === 'skipped'
      // The user may have read the result in the thread while the stop condition was still being checked.
      // Don't mark it as unread then.
      const isRead = status === 'succeeded' && !error && !stopReason && isSeen(run.threadId)
      if (isRepeated || isRead) ended.result = { ...ended.result!, unread: false }
      const schedule = records.schedule(run.scheduleId)
      if (!schedule) return records.saveRun(ended)

      const { retryPolicy, stopOnError, maxIterations } = schedule.automation
      // A schedule that was paused in the meantime starts no retry.
      const mayRetry = status === 'failed' && schedule.enabled
      // An unavailable agent is no failure of the task. It doesn't pause the schedule, and the host tries
      // again even if the task allows no retries.
      const isUnavailable = stopReason === 'agent-unavailable'
      const delayAfter = () =>
        isUnavailable ? unavailableDelayMs(run.attempt) : retryDelayMs(retryPolicy, attemptsWithAgent(run))
      const delay = mayRetry ? delayAfter() : undefined
      if (delay !== undefined) {
        ended.phase = { kind: 'retry', at: now() + delay, stopReason }
        ended.result = resultOf({ ...end, stopReason: 'retry-pending' })
        // If no agent is available, only the first and the last attempt notify the user. Mark the threads of
        // the others as done, so that they don't disturb the user all night.
        if (isUnavailable && run.attempt > 1) putAway(ended, new Date(now()).toISOString())
      } else if (run.attempt > 1) putFirstAttemptAway(run)

      const isUnworked = status === 'skipped' || (isUnavailable && !ended.phase)
      const iterations = isUnworked ? Math.min(schedule.iterations, run.iteration - 1) : schedule.iterations
      const isPassing = isUnavailable || isServiceLost
      const isFault = error !== undefined && !isPassing && !isPlanUsedUp(schedule.agentKind, error)
      const isPausing = stopOnError && isFault && !ended.phase && schedule.enabled
      // The user must learn that the schedule no longer runs.
      if (isPausing) ended.result = { ...ended.result!, pausedSchedule: true }
      records.saveRun(ended)
      const isOver =
        stopReason === 'completion-condition' || isPausing || iterations >= (maxIterations ?? Infinity)
      change(schedule.id, {
        lastStatus: status,
        lastError: error,
        iterations,
        ...(isOver && !ended.phase && PAUSED),
      })
    },

    /** Call when the user has answered the agent's question, and the agent has finished the task. */
    complete(id: string, end: RunEnd): void {
      const run = records.run(id)
      if (!run?.result || end.status !== 'succeeded') return
      const { unread, archivedAt } = run.result
      records.saveRun({ ...run, status: end.status, result: { ...resultOf(end), unread, archivedAt } })
      const latest = records.runsOf(run.scheduleId).find(({ status }) => status !== 'skipped')
      const isToldOf = records.schedule(run.scheduleId)?.lastStatus === run.status
      if (latest?.id === id && isToldOf) change(run.scheduleId, { lastStatus: end.status })
    },

    retry(run: StoredRun): void {
      if (run.phase?.kind !== 'retry') return
      const schedule = records.schedule(run.scheduleId)
      if (!schedule) return closeRetry(run, 'retry-cancelled')
      const { stopReason } = run.phase
      closeRetry(run, stopReason)
      // The agent did nothing, so archive this attempt's result. Otherwise, a used-up plan would leave a
      // failed result for every hour of the night.
      const isAgentUnavailable = stopReason === 'agent-unavailable'
      if (isAgentUnavailable) archive(run.id)
      addAttempt(schedule, run.iteration, run.attempt + 1, isAgentUnavailable ? run.id : undefined)
    },

    cancelRetry: (run: StoredRun) => cancelRetry(run),

    /**
     * Cancels the retry of a failed run, because the user has started the task by hand. If the run failed
     * because no agent was available, also archives it, since the new run's thread shows the result.
     */
    replaceRetry(run: StoredRun): void {
      if (run.phase?.kind !== 'retry' || run.phase.stopReason !== 'agent-unavailable') return cancelRetry(run)
      cancelRetry(run, run.phase.stopReason)
      archive(run.id)
      putFirstAttemptAway(run)
    },
  }
}

function resultOf({
  status,
  error,
  changedFiles = [],
  isServiceLost: _passing,
  ...told
}: RunEnd): ScheduleRunResult {
  const isAsWanted = (status === 'succeeded' && !error) || status === 'cancelled'
  const severity = status === 'failed' ? 'error' : isAsWanted ? 'info' : 'warning'
  return { ...told, changedFiles, severity, unread: status !== 'cancelled', archivedAt: null }
}
