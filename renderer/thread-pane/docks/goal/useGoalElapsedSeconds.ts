import { useEffect, useState } from 'react'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'

/** The time that the host has counted, and while the goal is active the time since it said so. */
export function useGoalElapsedSeconds({
  status,
  timeUsedSeconds = 0,
  updatedAt,
  sourceItemId,
}: ThreadGoalSummary): number {
  const [secondsSince, setSecondsSince] = useState(0)
  useEffect(() => {
    if (status !== 'active') return
    const toldAt = new Date(updatedAt ?? Number.NaN).getTime() || Date.now()
    const tick = () => setSecondsSince(Math.max(0, Math.floor((Date.now() - toldAt) / 1000)))
    const timer = setInterval(tick, 1000)
    tick()
    return () => clearInterval(timer)
  }, [status, timeUsedSeconds, updatedAt, sourceItemId])
  return timeUsedSeconds + (status === 'active' ? secondsSince : 0)
}
