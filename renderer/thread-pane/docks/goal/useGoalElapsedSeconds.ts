import { useEffect, useState } from 'react'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import { useThread } from '../../../state/selectors/records.ts'

/**
 * The time that the host has counted, plus the time since its report while the agent is working
 * towards the goal.
 */
export function useGoalElapsedSeconds(
  threadId: string,
  { status, timeUsedSeconds = 0, updatedAt, sourceItemId }: ThreadGoalSummary,
): number {
  const [secondsSince, setSecondsSince] = useState(0)
  const turnStartedAt = useThread(threadId)?.activeTurnStartedAt
  const runs = status === 'active' && turnStartedAt !== undefined
  useEffect(() => {
    if (!runs) return
    // The last report may be from an earlier turn. Then count from the start of this one.
    const since = Math.max(Date.parse(updatedAt ?? '') || 0, Date.parse(turnStartedAt) || 0) || Date.now()
    const tick = () => setSecondsSince(Math.max(0, Math.floor((Date.now() - since) / 1000)))
    const timer = setInterval(tick, 1000)
    tick()
    return () => clearInterval(timer)
  }, [runs, turnStartedAt, timeUsedSeconds, updatedAt, sourceItemId])
  return timeUsedSeconds + (runs ? secondsSince : 0)
}
