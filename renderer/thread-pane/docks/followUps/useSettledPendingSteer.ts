import { useEffect, useState } from 'react'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'

const SETTLE_MS = 2000

/** Most agents take a steering message at once: it shows only when it has to wait. */
export function useSettledPendingSteer(pending: FollowUp | undefined): FollowUp | undefined {
  const [settledId, setSettledId] = useState(() =>
    pending && timeToSettle(pending.stagedAt) === 0 ? pending.id : undefined,
  )
  const { id, stagedAt } = pending ?? {}
  useEffect(() => {
    if (stagedAt === undefined) return
    const timer = setTimeout(() => setSettledId(id), timeToSettle(stagedAt))
    return () => clearTimeout(timer)
  }, [id, stagedAt])
  return id === settledId ? pending : undefined
}

/** The host's clock may be ahead of ours. */
function timeToSettle(stagedAt: FollowUp['stagedAt']): number {
  return Math.min(SETTLE_MS, Math.max(0, new Date(stagedAt).getTime() + SETTLE_MS - Date.now()))
}
