import { useEffect, useState } from 'react'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import { useThread } from '../../../state/selectors/records.ts'

/**
 * Returns how long the agent has worked towards the goal: the time that the host has reported, plus the time
 * since that report while the agent is working.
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
    // The host may have last reported the time spent on the goal in an earlier turn. In that case, count from
    // the start of the current turn.
    const since = Math.max(Date.parse(updatedAt ?? '') || 0, Date.parse(turnStartedAt) || 0) || Date.now()
    const tick = () => setSecondsSince(Math.max(0, Math.floor((Date.now() - since) / 1000)))
    const timer = setInterval(tick, 1000)
    tick()
    return () => clearInterval(timer)
  }, [runs, turnStartedAt, timeUsedSeconds, updatedAt, sourceItemId])
  return timeUsedSeconds + (runs ? secondsSince : 0)
}
