import type { UsageWindow } from '../contracts/records/usage/usageSnapshot.ts'
import { clamp } from '../frame/util/clamp.ts'
import { t } from '../frame/text/t.ts'
import { formatTimeToReset, usageToneColor } from './usageFormat.ts'

/** The projected usage of a limit if the user continues at the same pace. */
export type UsagePace = {
  /** The share of the limit's period that has passed. */
  elapsedFraction: number
  /** The projected usage at the time of the reset. Above 100, the limit will be used up before that time. */
  projectedPercent: number
  paceDelta: number
  lastsToReset: boolean
  runsOutAt?: number
}
export type UsagePaceText = { text: string; toneColor: string }

const minute = 60_000
const units = { m: minute, h: 60 * minute, d: 1440 * minute, w: 7 * 1440 * minute }
const [hour, day, week] = [units.h, units.d, units.w]

const monthlyIds = new Set(['monthly', 'cursor-auto', 'cursor-api', 'factory:premium'])
const fixedLengths = new Map([
  ['session-5h', 5 * hour],
  ['daily', day],
  ['weekly', week],
  ['weekly-opus', week],
  ['weekly-sonnet', week],
  ['weekly-fable', week],
])

/**
 * Returns the length of a limit's period. Providers don't report it, so it is derived from the limit's id.
 */
export function usageWindowLength(id: string, resetsAt: number): number | undefined {
  if (id.startsWith('gemini:')) return day
  const last = id.slice(id.lastIndexOf(':') + 1)
  if (monthlyIds.has(id) || last === 'monthly') return calendarMonthBefore(resetsAt)
  const fixed = fixedLengths.get(id)
  if (fixed) return fixed
  if (last === 'session-5h' || last === 'daily' || last === 'weekly') return fixedLengths.get(last)
  const [, count, unit] = /^(\d+)([mhdw])$/.exec(last) ?? []
  return Number(count) > 0 ? Number(count) * units[unit as keyof typeof units] : undefined
}

function calendarMonthBefore(resetsAt: number): number {
  const start = new Date(resetsAt)
  start.setMonth(start.getMonth() - 1)
  return resetsAt - start.getTime()
}

/**
 * Projects a limit's usage. Returns undefined if too little time has passed or too little was used, and for
 * money, which isn't spent evenly.
 */
export function computeUsagePace(window: UsageWindow, now: number): UsagePace | undefined {
  const { id, resetsAt, unit } = window
  if (resetsAt === undefined || !Number.isFinite(resetsAt) || unit === 'usd') return undefined
  const length = usageWindowLength(id, resetsAt)
  if (!length || length <= 0) return undefined
  const start = resetsAt - length
  const elapsed = now - start
  const elapsedFraction = elapsed / length
  const used = clamp(window.usedPercent, { min: 0, max: 100 })
  if (!(elapsedFraction >= 0.05 && elapsedFraction < 1) || used < 1) return undefined

  const projectedPercent = used / elapsedFraction
  const pace = { elapsedFraction, projectedPercent, paceDelta: used - elapsedFraction * 100 }
  if (projectedPercent <= 100) return { ...pace, lastsToReset: true }
  return { ...pace, lastsToReset: false, runsOutAt: start + (100 / used) * elapsed }
}

export function describeUsagePace(pace: UsagePace, resetsAt: number, now: number): UsagePaceText {
  return { toneColor: usageToneColor(pace.projectedPercent), text: paceText(pace, resetsAt, now) }
}

function paceText({ projectedPercent, runsOutAt }: UsagePace, resetsAt: number, now: number): string {
  if (runsOutAt === undefined) {
    return t('On pace to use about {percent}% by the reset', { percent: Math.round(projectedPercent) })
  }
  return runsOutAt <= now
    ? t('Limit reached, resets in {resets}', { resets: formatTimeToReset(resetsAt, now) })
    : t('Runs out in {runOut} at this pace', { runOut: formatTimeToReset(runsOutAt, now) })
}

export function usagePaceLine(window: UsageWindow, now: number): UsagePaceText | undefined {
  const pace = computeUsagePace(window, now)
  return pace && window.resetsAt !== undefined ? describeUsagePace(pace, window.resetsAt, now) : undefined
}
