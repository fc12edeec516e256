import { useEffect, useState } from 'react'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import type { PrCheck, PrSource } from '../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { parseActionsRunId } from '../../forge/pull-requests/actions/mergeState.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useProject } from '../../state/selectors/records.ts'
import {
  isCiCheckActive,
  loadPrCheckHistory,
  prCheckHistoryKey,
  recordPrCheckDurations,
  recordWorkflowRunDurations,
} from './checkDurations.ts'
import { estimatePrChecksCompletion, type PrCheckEstimate } from './estimateChecks.ts'

const RUNS_KEPT_MS = 120_000
const SAMPLED_RUNS = 2

type ListedRuns = { at: number; runs: readonly ActionsRun[] }
const workflowRunsCache = new Map<string, ListedRuns>()
const listing = new Map<string, Promise<ListedRuns>>()
const reading = new Map<number, Promise<ActionsRun>>()
const unreadableRuns = new Set<number>()

/**
 * Estimates when the checks will finish. Learns from each finished check, and from earlier runs of the same
 * workflows.
 */
export function usePrCheckEstimate(
  projectId: string,
  checks: readonly PrCheck[],
  source: PrSource | undefined,
): { estimate: PrCheckEstimate | null; now: number } {
  const location = useProject(projectId)?.location
  const key = prCheckHistoryKey(source, projectId)
  const [listed, setListed] = useState<ListedRuns & { key: string }>()
  const [now, setNow] = useState(Date.now)
  const [, setSampled] = useState(0)
  const isActive = checks.some(isCiCheckActive)
  const hasRuns = !source || source.account?.forge === 'github'
  const signature = JSON.stringify(checks)

  useEffect(() => {
    recordPrCheckDurations(key, checks)
    if (!isActive || !hasRuns || !location) return undefined
    let isWanted = true
    async function learn(projectLocation: ProjectLocation): Promise<void> {
      const known = await listRuns(key, projectLocation)
      if (!isWanted) return
      setListed({ ...known, key })
      for (const { id } of runsToSample(known.runs, checks)) {
        const run = await readRun(id, projectLocation)
        if (!isWanted) return
        if (run && recordWorkflowRunDurations(key, run)) setSampled((count) => count + 1)
      }
    }
    // Ignore a failure: without the earlier runs, the estimate uses the stored history alone.
    learn(location).catch(() => undefined)
    return () => {
      isWanted = false
    }
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `signature` changes with the checks
  }, [key, signature, projectId, hasRuns])

  const runs = listed?.key === key ? listed.runs : (freshRuns(key)?.runs ?? [])
  const estimate = isActive ? estimatePrChecksCompletion(key, checks, runs, now) : null
  const isCounting = estimate !== null
  useEffect(() => {
    if (!isCounting) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isCounting])
  return { estimate, now }
}

function freshRuns(key: string): ListedRuns | undefined {
  const held = workflowRunsCache.get(key)
  return held && Date.now() - held.at <= RUNS_KEPT_MS ? held : undefined
}

function listRuns(key: string, projectLocation: ProjectLocation): Promise<ListedRuns> {
  const held = freshRuns(key)
  if (held) return Promise.resolve(held)
  let request = listing.get(key)
  if (!request) {
    request = callHost('ghListWorkflowRuns', { projectLocation })
      .then(({ runs }) => {
        const answer = { at: Date.now(), runs }
        workflowRunsCache.set(key, answer)
        return answer
      })
      .finally(() => listing.delete(key))
    listing.set(key, request)
  }
  return request
}

async function readRun(runId: number, projectLocation: ProjectLocation): Promise<ActionsRun | undefined> {
  let request = reading.get(runId)
  if (!request) {
    request = callHost('ghGetWorkflowRun', { projectLocation, runId })
      .then(({ run }) => run)
      .finally(() => reading.delete(runId))
    reading.set(runId, request)
  }
  return request.catch(() => {
    unreadableRuns.add(runId)
    return undefined
  })
}

/**
 * Returns a few earlier runs of the workflows that are running now. Successful runs come first, and among
 * them the newest.
 */
function runsToSample(runs: readonly ActionsRun[], checks: readonly PrCheck[]): ActionsRun[] {
  const active = checks.filter(isCiCheckActive)
  const ids = new Set(active.map(({ url }) => parseActionsRunId(url)))
  const names = new Set(active.map(({ workflowName }) => workflowName).filter(Boolean))
  const running = runs.filter((run) => ids.has(run.id) || names.has(run.workflowName))
  const workflowIds = new Set(running.map(({ workflowId }) => workflowId).filter((id) => id !== undefined))
  for (const { workflowName } of running) names.add(workflowName)
  const { recordedRunIds } = loadPrCheckHistory()
  const hasSucceeded = ({ conclusion }: ActionsRun) => conclusion.toLowerCase() === 'success'
  return runs
    .filter(
      (run) =>
        run.status.toLowerCase() === 'completed' &&
        !recordedRunIds.includes(run.id) &&
        !unreadableRuns.has(run.id) &&
        ((run.workflowId !== undefined && workflowIds.has(run.workflowId)) || names.has(run.workflowName)),
    )
    .toSorted(
      (a, b) =>
        Number(hasSucceeded(b)) - Number(hasSucceeded(a)) ||
        (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''),
    )
    .slice(0, SAMPLED_RUNS)
}
