import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { ExperimentCandidate } from '../../../contracts/records/automation/experiment.ts'
import type { GitStatusEntry } from '../../../contracts/records/git/gitStatus.ts'
import { locationAtPath, type ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { callHost } from '../../../runtime/bridge.ts'

type Stats = ProcedureResult<'getExperimentCandidateStats'> | 'unavailable'

type Source = {
  projectLocation: ProjectLocation
  worktreePath: string | undefined
  baseCommit: string
  worktreeState: ExperimentCandidate['worktreeState']
  status: GitStatusEntry | undefined
  isActive: boolean
}

const RETRY_MS = 2000

/** By worktree and base commit, so that a view that is opened again has its numbers at once. */
const cache = new Map<string, Stats>()

/** What a candidate has changed since the base commit, committed or not. Read again whenever its files change. */
export function useCandidateStats(source: Source): { stats: Stats | 'loading'; isRefreshing: boolean } {
  const { worktreePath, baseCommit, worktreeState, isActive } = source
  const worktreeKey = worktreePath ? `${worktreePath}\0${baseCommit}` : ''
  const [retries, setRetries] = useState(0)
  const refreshKey = [worktreeKey, worktreeState, retries, isActive, fingerprint(source.status)].join('\0')
  const [answer, setAnswer] = useState<{ worktreeKey: string; refreshKey: string; stats: Stats }>()
  const counts = useRef({ asked: 0, shown: 0 })

  const read = useEffectEvent((path: string, key: string) => {
    const request = (counts.current.asked += 1)
    let isLatest = true
    let retry: ReturnType<typeof setTimeout> | undefined
    // A late answer still counts unless a newer one has come: an agent at work may outrun every request.
    function show(stats: Stats): void {
      if (request < counts.current.shown) return
      counts.current.shown = request
      cache.set(worktreeKey, stats)
      setAnswer({ worktreeKey, refreshKey: key, stats })
    }
    const projectLocation = locationAtPath(source.projectLocation, path)
    callHost('getExperimentCandidateStats', { projectLocation, baseRef: baseCommit }).then(show, () => {
      if (isLatest && isActive) retry = setTimeout(() => setRetries((count) => count + 1), RETRY_MS)
      else if (isLatest) show('unavailable')
    })
    return () => {
      isLatest = false
      clearTimeout(retry)
    }
  })
  useEffect(() => (worktreePath ? read(worktreePath, refreshKey) : undefined), [worktreePath, refreshKey])

  if (!worktreePath)
    return { stats: worktreeState === 'pending' ? 'loading' : 'unavailable', isRefreshing: false }
  const stats = answer?.worktreeKey === worktreeKey ? answer.stats : cache.get(worktreeKey)
  return { stats: stats ?? 'loading', isRefreshing: answer?.refreshKey !== refreshKey }
}

function fingerprint(status: GitStatusEntry | undefined): string {
  return status ? JSON.stringify([status.headSha, status.staged, status.unstaged]) : ''
}
