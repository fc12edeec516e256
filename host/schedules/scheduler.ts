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
  /** Answers how to call it off. */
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

/** Timers stand still while a laptop sleeps, so the time of day is read at least this often. */
const LONGEST_SLEEP_MS = 60_000
/** A clock that is set back by less repeats no run and moves none. */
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
 * Starts runs when they are due. All that is to be done stands in the store; one timer looks at it and does what
 * has become due, so a host that starts goes on where the last one was ended.
 */
export function createScheduler(
  { store, log }: Pick<HostContext, 'store' | 'log'>,
  records: ScheduleStore,
  agents: RunAgents,
  clock: Clock,
) {
  const ledger = createRunLedger(records, () => clock.now(), agents)
  const attempts = new Map<string, Attempt>()
  /** Ends that could not be stored yet, by run. */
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

  /** Agents do nothing while the machine sleeps, so that time counts towards no limit. Nor does a clock that is set. */
  function forgiveLeap(): void {
    const lateness = clock.now() - wakesAt
    if (-GRACE_MS <= lateness && lateness <= LONGEST_SLEEP_MS) return
    wakesAt = clock.now()
    for (const attempt of attempts.values()) attempt.deadline += lateness
  }

  /** Whether it was set back since it showed that time. What was planned by it then may lie years away. */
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

  /** A write that fails, on a full disk for instance, is tried again and holds up no other schedule. */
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

  /** The run and the next time are one write: a kill leaves both or neither. */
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
      // The next host starts what no agent has seen.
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
    // Saving must neither move an interval's grid nor drop a run that waits.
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

  /** False for a run that has ended. One that is at work has ended when the promise is kept. */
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
    /** Also for a paused schedule. It takes the place of a retry that waits. */
    runNow(id: string): StoredSchedule {
      const open = openRunOf(id)
      if (open && open.phase?.kind !== 'retry') {
        throw new HostError(409, 'schedule_running', 'This schedule is running already.')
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
