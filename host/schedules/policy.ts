import type {
  ScheduleAutomation,
  ScheduleRecurrence,
  ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { computeNextRunAt, nextIntervalRunAfter } from '../../renderer/contracts/schedule/nextRun.ts'

/**
 * A run that begins at most this late is still on time. Must be longer than the longest pause of the
 * scheduler's timer, which makes runs a little late.
 */
export const GRACE_MS = 2 * 60_000

export type DuePlan = {
  starts: boolean
  /** Whether to record a skipped run, which shows the user that the schedule didn't run each time. */
  skips: boolean
  nextRunAt: string | null
}

/**
 * Decides whether a due schedule runs now. If the host was off, it may have missed several runs:
 * - `skip` only starts a run that is on time.
 * - `run-latest` starts the latest run, however late it is, and skips the others.
 * - `coalesce` starts one run in place of all missed ones, so that none counts as skipped.
 *
 * While the previous run is still going, returns undefined for `run-latest` and `coalesce`, which wait for
 * its end.
 */
export function planDueRun(
  { recurrence, automation: { misfirePolicy } }: Pick<ScheduleTask, 'recurrence' | 'automation'>,
  { dueAt, now, isBusy }: { dueAt: number; now: number; isBusy: boolean },
): DuePlan | undefined {
  if (isBusy && misfirePolicy !== 'skip') return undefined
  const cameAfter = (time: number) => Date.parse(runAfter(recurrence, dueAt, time) ?? '') <= now
  const isOnTime = now - dueAt <= GRACE_MS || cameAfter(now - GRACE_MS)
  const starts = !isBusy && (isOnTime || misfirePolicy !== 'skip')
  const skips = !starts || (misfirePolicy !== 'coalesce' && cameAfter(dueAt))
  return { starts, skips, nextRunAt: runAfter(recurrence, dueAt, now) }
}

/**
 * Returns the next time to run. An interval counts from when the run was due, or every
 * late start would delay all later ones.
 */
function runAfter(recurrence: ScheduleRecurrence, dueAt: number, time: number): string | null {
  if (recurrence.kind === 'interval') return nextIntervalRunAfter(recurrence, dueAt, time)
  return computeNextRunAt(recurrence, time)
}

/** Returns how long to wait after a failed attempt. Undefined after the last one. */
export function retryDelayMs(policy: ScheduleAutomation['retryPolicy'], attempt: number): number | undefined {
  if (policy.kind === 'none' || attempt >= policy.maxAttempts) return undefined
  if (policy.kind === 'fixed') return policy.delaySeconds * 1000
  return Math.min(policy.initialDelaySeconds * 2 ** (attempt - 1), policy.maxDelaySeconds) * 1000
}

/**
 * Returns how long to wait before the next attempt if there is no network or sign-in, or if the account's
 * plan is used up. The pauses add up to more than five hours, because some plans can be used again after that
 * time. After the last attempt, returns undefined, and the schedule waits for its next run.
 */
export function unavailableDelayMs(attempt: number): number | undefined {
  const minutes = [1, 5, 15, 60, 60, 60, 60, 60][attempt - 1]
  return minutes && minutes * 60_000
}
