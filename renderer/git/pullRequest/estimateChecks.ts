import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import type { PrCheck } from '../../contracts/records/git/pullRequest.ts'
import { parseActionsRunId } from '../../forge/pull-requests/actions/mergeState.ts'
import { formatDurationSeconds } from '../../frame/controls/formatDurationSeconds.ts'
import { i18n } from '../../frame/text/i18n.ts'
import { classifyCiCheck } from '../../state/git/pullRequests/ciChecks.ts'
import { ALL_CHECKS, durationsOf, isCiCheckActive, isDuration, loadPrCheckHistory } from './checkDurations.ts'

export type PrCheckEstimate = {
  estimatedEndMs: number
  remainingMs: number
  /** Whether the checks are still running after their estimated end. */
  overdue: boolean
  /** How many earlier runs the estimate is based on. */
  sampleCount: number
  checkAvgDurationsMs: Record<string, number>
}

const MAX_RUNS = 12

/** Estimates when the running checks will finish, from how long they took before. */
export function estimatePrChecksCompletion(
  historyKey: string,
  checks: readonly PrCheck[],
  workflowRuns: readonly ActionsRun[] = [],
  now = Date.now(),
): PrCheckEstimate | null {
  const active = checks.filter(isCiCheckActive)
  if (active.length === 0) return null
  const { checks: byCheck = {}, suites = {} } = loadPrCheckHistory().buckets[historyKey] ?? {}
  const checkAvgDurationsMs: Record<string, number> = {}
  let sampleCount = 0

  const ends: number[] = []
  for (const { name, startedAt } of active) {
    const earlier = durationsOf(byCheck, name)
    const average = robustDurationMean(earlier)
    if (average === undefined) continue
    checkAvgDurationsMs[name] = average
    sampleCount = Math.max(sampleCount, earlier.length)
    const start = Date.parse(startedAt)
    if (start > 0) ends.push(start + average)
  }
  const isComplete = ends.length === active.length

  const groupEnds = [
    ...new Map(active.map((check) => [groupOf(check).key, groupOf(check)])).values(),
  ].flatMap((group) => {
    const run = findRun(group, workflowRuns)
    const start = Date.parse(run?.startedAt ?? run?.createdAt ?? '') || startOfGroup(group, checks)
    if (!start) return []
    const workflowName = run?.workflowName || group.workflowName
    const recent = estimateFromRecentRuns(workflowRuns, run?.workflowId, workflowName, run?.event)
    const own = durationsOf(suites, workflowName ?? '')
    const held = own.length > 0 ? own : durationsOf(suites, ALL_CHECKS)
    const average = recent?.avgMs ?? robustDurationMean(held)
    if (average === undefined) return []
    sampleCount = Math.max(sampleCount, recent?.count ?? held.length)
    return start + average
  })
  const known = isComplete ? ends : [...ends, ...groupEnds]
  if (known.length === 0) return null
  const estimatedEndMs = Math.max(...known)
  return {
    estimatedEndMs,
    remainingMs: Math.max(0, estimatedEndMs - now),
    overdue: estimatedEndMs <= now,
    sampleCount,
    checkAvgDurationsMs,
  }
}

type Group = { key: string; runId: number | null; workflowName: string | undefined }

function groupOf({ url, workflowName }: PrCheck): Group {
  const runId = parseActionsRunId(url)
  const key = runId !== null ? `run:${runId}` : workflowName ? `wf:${workflowName}` : ALL_CHECKS
  return { key, runId, workflowName: workflowName || undefined }
}

function findRun({ runId, workflowName }: Group, runs: readonly ActionsRun[]): ActionsRun | undefined {
  if (runId !== null) return runs.find(({ id }) => id === runId)
  return workflowName ? runs.find((run) => run.workflowName === workflowName && !isCompleted(run)) : undefined
}

function startOfGroup({ key }: Group, checks: readonly PrCheck[]): number | undefined {
  const starts = checks
    .filter((check) => key === ALL_CHECKS || groupOf(check).key === key)
    .filter((check) => classifyCiCheck(check).status !== 'skipped')
    .map(({ startedAt }) => Date.parse(startedAt))
    .filter((start) => start > 0)
  return starts.length > 0 ? Math.min(...starts) : undefined
}

const isCompleted = ({ status }: ActionsRun) => status.toLowerCase() === 'completed'

/**
 * Returns how long a workflow's last runs took on average. Uses only successful runs with the same trigger if
 * there are at least two.
 */
export function estimateFromRecentRuns(
  runs: readonly ActionsRun[],
  workflowId: number | undefined,
  workflowName: string | undefined,
  event: string | undefined,
): { avgMs: number; count: number } | undefined {
  const fewOr = (all: readonly ActionsRun[], test: (run: ActionsRun) => boolean) => {
    const some = all.filter(test)
    return some.length >= 2 ? some : all
  }
  const candidates = runs.filter(
    (run) =>
      isCompleted(run) &&
      ((workflowId !== undefined && run.workflowId === workflowId) ||
        (workflowName !== undefined && run.workflowName === workflowName)),
  )
  const succeeded = fewOr(candidates, ({ conclusion }) => conclusion.toLowerCase() === 'success')
  const alike = event ? fewOr(succeeded, (run) => run.event === event) : succeeded
  const durations = alike
    .slice(0, MAX_RUNS)
    .map(({ startedAt = '', updatedAt = '' }) => Date.parse(updatedAt) - Date.parse(startedAt))
    .filter(isDuration)
  const avgMs = robustDurationMean(durations)
  return avgMs === undefined ? undefined : { avgMs, count: durations.length }
}

/** The mean without outliers: a run that hung says nothing about the next one. */
export function robustDurationMean(samples: readonly number[]): number | undefined {
  const sorted = samples.filter(isDuration).toSorted((a, b) => a - b)
  if (sorted.length === 0) return undefined
  const mean = (values: readonly number[]) =>
    Math.round(values.reduce((sum, value) => sum + value, 0) / values.length)
  if (sorted.length < 3) return mean(sorted)
  const middle = (sorted.length - 1) / 2
  const median = (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle)]!) / 2
  const near = sorted.filter((value) => value >= 0.2 * median && value <= 2.5 * median)
  return mean(near.length >= 2 ? near : sorted)
}

export const remainingTimeText = ({ remainingMs }: PrCheckEstimate): string =>
  remainingMs < 1000 ? `<${formatDurationSeconds(1)}` : formatDurationSeconds(Math.ceil(remainingMs / 1000))

export const endTimeText = ({ estimatedEndMs }: PrCheckEstimate): string =>
  new Date(estimatedEndMs).toLocaleTimeString(i18n.locale, { hour: 'numeric', minute: '2-digit' })
