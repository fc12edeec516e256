import type {
  ScheduleAutomation,
  ScheduleRecurrence,
  ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { computeNextRunAt, nextIntervalRunAfter } from '../../renderer/contracts/schedule/nextRun.ts'

/** A run that begins within this time of its moment was not missed. Longer than the timer ever sleeps. */
export const GRACE_MS = 2 * 60_000

export type DuePlan = {
  starts: boolean
  /** The user is told that runs were left out. */
  skips: boolean
  nextRunAt: string | null
}

/**
 * What becomes of a schedule whose time has come, perhaps long ago and many times since. `skip` runs only what is on
 * time; `run-latest` runs the last one however late; `coalesce` runs once for all of them, so that none is left out.
 * While the run before goes on, the last two wait for its end, and there is no plan yet.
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

/** An interval keeps its grid, or every late start would move all later ones. */
function runAfter(recurrence: ScheduleRecurrence, dueAt: number, time: number): string | null {
  if (recurrence.kind === 'interval') return nextIntervalRunAfter(recurrence, dueAt, time)
  return computeNextRunAt(recurrence, time)
}

/** How long to wait after this attempt has failed. Nothing when it was the last. */
export function retryDelayMs(policy: ScheduleAutomation['retryPolicy'], attempt: number): number | undefined {
  if (policy.kind === 'none' || attempt >= policy.maxAttempts) return undefined
  if (policy.kind === 'fixed') return policy.delaySeconds * 1000
  return Math.min(policy.initialDelaySeconds * 2 ** (attempt - 1), policy.maxDelaySeconds) * 1000
}

/**
 * How long to wait for a network or a login that is away, or for a plan that is used up: first a moment, then hour after hour
 * for as long as the shortest limits last, then until the next run.
 */
export function unavailableDelayMs(attempt: number): number | undefined {
  const minutes = [1, 5, 15, 60, 60, 60, 60, 60][attempt - 1]
  return minutes && minutes * 60_000
}
