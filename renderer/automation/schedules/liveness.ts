/*
 * Decides which runs and schedules count as live.
 */
import type { Schedule, ScheduleRun, ScheduleRunStatus } from '../../contracts/records/automation/schedule.ts'

export const LIVE_POLL_MS = 2000

export const isAtWork = (status: ScheduleRunStatus | null | undefined) =>
  status === 'running' || status === 'waiting-for-approval'

export const isScheduleLive = (schedule: Schedule) => isAtWork(schedule.lastStatus)

/**
 * A run whose status has ended still counts as live while a retry is pending.
 */
export const isRunLive = (run: ScheduleRun) =>
  isAtWork(run.status) || run.result?.stopReason === 'retry-pending'
