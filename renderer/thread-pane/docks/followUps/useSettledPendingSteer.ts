import { useEffect, useState } from 'react'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'

const SETTLE_MS = 2000

/**
 * Returns the message that the working agent receives next, but only once it has waited for a while, because
 * most agents accept it at once.
 */
export function useSettledPendingSteer(
  pending: FollowUp | undefined,
  settleMs = SETTLE_MS,
): FollowUp | undefined {
  const [settledId, setSettledId] = useState(() =>
    pending && timeToSettle(pending.stagedAt, settleMs) === 0 ? pending.id : undefined,
  )
  const { id, stagedAt } = pending ?? {}
  useEffect(() => {
    if (stagedAt === undefined) return
    const timer = setTimeout(() => setSettledId(id), timeToSettle(stagedAt, settleMs))
    return () => clearTimeout(timer)
  }, [id, stagedAt, settleMs])
  return id === settledId ? pending : undefined
}

/**
 * Returns the rest of the waiting time, but never more than `settleMs`: the host's clock may be ahead of this
 * device's.
 */
function timeToSettle(stagedAt: FollowUp['stagedAt'], settleMs: number): number {
  return Math.min(settleMs, Math.max(0, new Date(stagedAt).getTime() + settleMs - Date.now()))
}
