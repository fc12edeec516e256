import type { PrCheck, PrDetails, PrSummary } from '../../../contracts/records/git/pullRequest.ts'

export type CiTone = 'success' | 'warning' | 'danger' | 'neutral'

const CLASSES = [
  { status: 'passed', tone: 'success', values: ['SUCCESS'] },
  { status: 'running', tone: 'warning', values: ['IN_PROGRESS'] },
  { status: 'pending', tone: 'warning', values: ['PENDING', 'QUEUED', 'EXPECTED', 'WAITING', 'REQUESTED'] },
  { status: 'cancelled', tone: 'danger', values: ['CANCELLED', 'CANCELED', 'STALE'] },
  { status: 'skipped', tone: 'neutral', values: ['SKIPPED'] },
  { status: 'neutral', tone: 'neutral', values: ['NEUTRAL'] },
  {
    status: 'failed',
    tone: 'danger',
    values: ['FAILURE', 'TIMED_OUT', 'ACTION_REQUIRED', 'STARTUP_FAILURE', 'ERROR'],
  },
  { status: 'completed', tone: 'neutral', values: ['COMPLETED'] },
] as const

export type CiCheckClass = { status: (typeof CLASSES)[number]['status'] | 'unknown'; tone: CiTone }

export type CiCheckSummary = {
  total: number
  /** Excludes skipped checks. */
  relevantTotal: number
  passed: number
  /** Includes cancelled checks. */
  failed: number
  active: number
  skipped: number
  completed: number
  /** From 0 to 1; null without checks. */
  progress: number | null
  tone: CiTone
}

type Check = Pick<PrCheck, 'conclusion' | 'state'>

export function classifyCiCheck({ conclusion, state }: Check): CiCheckClass {
  const value = (conclusion || state).toUpperCase()
  const found = CLASSES.find(({ values }) => values.some((each) => each === value))
  return { status: found?.status ?? 'unknown', tone: found?.tone ?? 'neutral' }
}

export function summarizeCiChecks(checks: readonly Check[]): CiCheckSummary {
  const classes = checks.map(classifyCiCheck)
  const countOf = (tone: CiTone) => classes.filter((each) => each.tone === tone).length
  const [passed, failed, active] = [countOf('success'), countOf('danger'), countOf('warning')]
  const total = checks.length
  const skipped = classes.filter(({ status }) => status === 'skipped').length
  const relevantTotal = total - skipped
  const completed = relevantTotal - active
  const counts = { total, relevantTotal, passed, failed, active, skipped, completed }
  if (total === 0) return { ...counts, progress: null, tone: 'neutral' }
  return {
    ...counts,
    progress: relevantTotal === 0 ? 1 : completed / relevantTotal,
    tone: failed > 0 ? 'danger' : active > 0 ? 'warning' : 'success',
  }
}

const ORDER: readonly CiTone[] = ['danger', 'warning', 'success', 'neutral']

/** Sorts failed checks first, then running ones. */
export const orderCiChecksForDisplay = <One extends Check>(checks: readonly One[]): One[] =>
  checks.toSorted((a, b) => ORDER.indexOf(classifyCiCheck(a).tone) - ORDER.indexOf(classifyCiCheck(b).tone))

/** Returns the individual checks, unless there is a newer commit than the one they were read for. */
export const checksOfHead = (
  summary: Pick<PrSummary, 'headSha'> | null | undefined,
  details: Pick<PrDetails, 'checks' | 'commits'> | undefined,
): PrCheck[] | undefined =>
  details && (details.commits.at(-1)?.oid ?? summary?.headSha) === summary?.headSha
    ? details.checks
    : undefined

/**
 * Returns the overall status of all checks. The individual checks, if they have been read, are more reliable
 * than the pull request's summary.
 */
export function combineChecksStatus(
  checks: readonly Check[] | undefined,
  summaryStatus: string | undefined,
): string | undefined {
  // If the pull request's summary says that checks are pending, use that. After a push, the stored individual
  // checks still belong to the previous commit.
  if (summaryStatus === 'PENDING' || !checks?.length) return summaryStatus
  const { failed, active } = summarizeCiChecks(checks)
  if (active > 0) return 'PENDING'
  return failed > 0 ? 'FAILURE' : 'SUCCESS'
}
