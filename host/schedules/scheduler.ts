import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type {
  ScheduleRecurrence,
  ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { computeNextRunAt } from '../../renderer/contracts/schedule/nextRun.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { performRun, type RunAgents, type RunEnd } from './performRun.ts'
import { GRACE_MS, planDueRun } from './policy.ts'
import { createRunLedger } from './runLedger.ts'
import type { ScheduleStore, StoredRun, StoredSchedule } from './scheduleStore.ts'

export type Clock = {
  now(): number
  /** Returns a function that cancels the call. */
  after(delayMs: number, act: () => void): () => void
}

export const systemClock: Clock = {
  now: () => Date.now(),
  after(delayMs, act) {
    const timer = setTimeout(act, delayMs).unref()
    return () => clearTimeout(timer)
  },
}

export type Scheduler = ReturnType<typeof createScheduler>

/** Timers stand still while a laptop sleeps, so the scheduler looks at the clock at least this often. */
const LONGEST_SLEEP_MS = 60_000
/**
 * Smaller corrections of the system's clock are ignored. If the clock is set back by more than this, the
 * times of planned runs are computed again.
 */
const CLOCK_LEEWAY_MS = 30 * 60_000
const AFTER_FAILURE_MS = 5000

const CANCELLED: RunEnd = { status: 'cancelled' }
const CUT_OFF: RunEnd = { status: 'interrupted', stopReason: 'host-shutdown' }
const TOO_LONG: RunEnd = {
  status: 'failed',
  stopReason: 'time-limit',
  error: 'The run reached its time limit.',
}

type Attempt = { deadline: number; stop(end: RunEnd): Promise<void> }

/**
 * Starts scheduled runs when they are due. All planned work is in the database, and a single timer starts
 * whatever is due. So after a restart, the host continues where it stopped.
 */
export function createScheduler(
  { store, log }: Pick<HostContext, 'store' | 'log'>,
  records: ScheduleStore,
  agents: RunAgents,
  clock: Clock,
) {
  const ledger = createRunLedger(records, () => clock.now(), agents)
  const attempts = new Map<string, Attempt>()
  /** The outcomes of runs that couldn't be stored yet. Keyed by run. */
  const ends = new Map<string, RunEnd>()
  let cancelTimer = () => {}
  let wakesAt = Infinity
  let isClosed = false

  const openRunOf = (id: string) => records.openRuns().find(({ scheduleId }) => scheduleId === id)

  function wakeIn(delayMs: number): void {
    forgiveLeap()
    wakesAt = clock.now() + delayMs
    cancelTimer()
    if (!isClosed) cancelTimer = clock.after(delayMs, tick)
  }

  /**
   * Moves the deadlines of all current runs if the machine has slept, as agents do nothing then, or if the
   * clock was set.
   */
  function forgiveLeap(): void {
    const lateness = clock.now() - wakesAt
    if (-GRACE_MS <= lateness && lateness <= LONGEST_SLEEP_MS) return
    wakesAt = clock.now()
    for (const attempt of attempts.values()) attempt.deadline += lateness
  }

  /**
   * Whether this stored time is in the future, because the clock was ahead then, and has been set back since.
   * Runs that were planned at that time may be years away.
   */
  const wasClockAhead = (time: number) => time - clock.now() > CLOCK_LEEWAY_MS

  function tick(): void {
    forgiveLeap()
    const outcomes = [
      ...records.openRuns().map((run) => tryTo(() => advanceRun(run))),
      ...records.schedules().map((schedule) => tryTo(() => claimDueRun(schedule))),
    ]
    for (const run of records.openRuns()) if (run.phase?.kind === 'starting' && !ends.has(run.id)) begin(run)
    wakeIn(outcomes.includes(false) ? AFTER_FAILURE_MS : nextDelay())
  }

  /**
   * Runs a write. If it fails, for instance on a full disk, it's tried again
   * later, and doesn't block other schedules.
   */
  function tryTo(write: () => void): boolean {
    try {
      write()
      return true
    } catch (error) {
      log('schedules', String(error))
      return false
    }
  }

  function nextDelay(): number {
    const now = clock.now()
    const open = records.openRuns()
    const times = records.schedules().flatMap(({ id, nextRunAt, automation }) => {
      const waitsForRun = automation.misfirePolicy !== 'skip' && open.some((run) => run.scheduleId === id)
      return nextRunAt === null || waitsForRun ? [] : Date.parse(nextRunAt)
    })
    for (const { id, phase } of open) {
      times.push(phase?.kind === 'retry' ? phase.at : (attempts.get(id)?.deadline ?? Infinity))
    }
    return Math.max(0, Math.min(now + LONGEST_SLEEP_MS, ...times) - now)
  }

  function advanceRun(run: StoredRun): void {
    const attempt = attempts.get(run.id)
    if (ends.has(run.id)) storeEnd(run.id)
    else if (attempt && attempt.deadline <= clock.now()) void attempt.stop(TOO_LONG)
    else if (
      run.phase?.kind === 'retry' &&
      (run.phase.at <= clock.now() || wasClockAhead(Date.parse(run.startedAt)))
    )
      store.transaction(() => ledger.retry(run))
  }

  /**
   * Creates the run of a due schedule, and sets the next time. Both are one write,
   * so that a kill leaves both or neither.
   */
  function claimDueRun(schedule: StoredSchedule): void {
    const [dueAt, now] = [Date.parse(schedule.nextRunAt ?? ''), clock.now()]
    if (!(dueAt <= now)) return correctNextRun(schedule)
    const isBusy = openRunOf(schedule.id) !== undefined
    const plan = planDueRun(schedule, { dueAt, now, isBusy })
    if (!plan) return
    store.transaction(() => {
      records.saveSchedule({ ...schedule, nextRunAt: plan.nextRunAt, plannedAt: now })
      if (plan.skips) ledger.skip(schedule, { isBusy })
      if (plan.starts) ledger.open(schedule)
    })
  }

  function correctNextRun(schedule: StoredSchedule): void {
    const { nextRunAt, plannedAt = 0, recurrence } = schedule
    if (!nextRunAt || !wasClockAhead(plannedAt)) return
    const now = clock.now()
    const soonest = computeNextRunAt(recurrence, now) ?? nextRunAt
    records.saveSchedule({
      ...schedule,
      nextRunAt: soonest < nextRunAt ? soonest : nextRunAt,
      plannedAt: now,
    })
  }

  function begin(run: StoredRun): void {
    const schedule = records.schedule(run.scheduleId)
    if (!schedule || attempts.has(run.id)) return
    const stopping = new AbortController()
    const finished = performRun(agents, {
      schedule,
      threadId: run.threadId!,
      runId: run.id,
      replaces: run.phase?.kind === 'starting' ? run.phase.replaces : undefined,
      signal: stopping.signal,
      onPrompted: () => records.saveRun({ ...run, phase: { kind: 'prompted' } }),
      onAnswered: (last) => void tryTo(() => store.transaction(() => ledger.complete(run.id, last))),
    }).then((end) => {
      attempts.delete(run.id)
      const stoppedAs = stopping.signal.reason as RunEnd | undefined
      // No agent has seen the message, so the host begins this run again after its restart.
      if (stoppedAs === CUT_OFF && records.run(run.id)?.phase?.kind === 'starting') return
      const { summary, changedFiles } = end
      ends.set(run.id, stoppedAs ? { summary, changedFiles, ...stoppedAs } : end)
      tryTo(() => storeEnd(run.id))
      wakeIn(0)
    })
    const attempt: Attempt = {
      deadline: clock.now() + schedule.automation.maxRuntimeSeconds * 1000,
      stop(end) {
        attempt.deadline = Infinity
        stopping.abort(end)
        return finished
      },
    }
    attempts.set(run.id, attempt)
  }

  function storeEnd(runId: string): void {
    store.transaction(() => ledger.end(records.run(runId)!, ends.get(runId)!))
    ends.delete(runId)
  }

  function recover(run: StoredRun): void {
    const schedule = records.schedule(run.scheduleId)
    if (run.phase?.kind === 'retry') return
    if (!schedule || run.phase?.kind === 'prompted') return ledger.end(run, CUT_OFF)
    const isMissed = clock.now() - Date.parse(run.startedAt) > GRACE_MS
    if (isMissed && schedule.automation.misfirePolicy === 'skip') {
      ledger.end(run, {
        status: 'skipped',
        stopReason: 'misfire-policy',
        summary: 'The host stopped before this began.',
      })
    }
  }

  function requireSchedule(id: string): StoredSchedule {
    const schedule = records.schedule(id)
    if (schedule) return schedule
    throw new HostError(404, 'schedule_not_found', 'This schedule no longer exists.')
  }

  function save(task: ScheduleTask, before?: StoredSchedule): StoredSchedule {
    const firstRunAt = firstRunOf(task.recurrence, clock.now())
    // Unless the user changes when the schedule runs, keep its next time: saving must neither shift the
    // interval nor drop a run that is due.
    const keepsTime = before?.enabled && isDeepStrictEqual(before.recurrence, task.recurrence)
    const { id = randomUUID(), iterations = 0 } = before ?? {}
    const isResumed = task.enabled && !before?.enabled
    const hasNewLimit = task.automation.maxIterations !== before?.automation.maxIterations
    const isUsedUp = iterations >= (task.automation.maxIterations ?? Infinity)
    const schedule: StoredSchedule = {
      ...before,
      ...task,
      id,
      nextRunAt: !task.enabled ? null : keepsTime ? before.nextRunAt : firstRunAt,
      ...(!keepsTime && { plannedAt: clock.now() }),
      iterations: isUsedUp && (isResumed || hasNewLimit) ? 0 : iterations,
    }
    records.saveSchedule(schedule)
    store.afterCommit(() => wakeIn(0))
    return schedule
  }

  /** Cancels a run, and resolves when its agent has stopped. Returns false if the run had already ended. */
  async function cancel(run: StoredRun | undefined): Promise<boolean> {
    if (!run?.phase) return false
    const attempt = attempts.get(run.id)
    if (attempt) await attempt.stop(CANCELLED)
    else if (run.phase.kind === 'retry') store.transaction(() => ledger.cancelRetry(run))
    else store.transaction(() => ledger.end(run, CANCELLED))
    wakeIn(0)
    return true
  }

  store.transaction(() => records.openRuns().forEach(recover))
  wakeIn(0)

  return {
    create: (task: ScheduleTask) => save(task),
    update(id: string, task: ScheduleTask): StoredSchedule {
      const before = requireSchedule(id)
      const open = openRunOf(id)
      if (before.enabled && !task.enabled && open?.phase?.kind === 'retry') ledger.cancelRetry(open)
      return save(task, before)
    },
    async remove(id: string): Promise<void> {
      records.removeSchedule(id)
      await cancel(openRunOf(id))
    },
    /** Starts a run now, also for a paused schedule. Replaces a pending retry. */
    runNow(id: string): StoredSchedule {
      const open = openRunOf(id)
      if (open && open.phase?.kind !== 'retry') {
        throw new HostError(409, 'schedule_running', 'This schedule is already running.')
      }
      if (open) ledger.replaceRetry(open)
      ledger.open(requireSchedule(id))
      store.afterCommit(() => wakeIn(0))
      return requireSchedule(id)
    },
    cancelRun: (runId: string) => cancel(records.run(runId)),
    async close(): Promise<void> {
      isClosed = true
      cancelTimer()
      await Promise.all([...attempts.values()].map((attempt) => attempt.stop(CUT_OFF)))
    },
  }
}

function firstRunOf(recurrence: ScheduleRecurrence, now: number): string | null {
  try {
    return computeNextRunAt(recurrence, now)
  } catch (error) {
    throw new HostError(400, 'invalid_recurrence', (error as Error).message)
  }
}
