import type { PrWatch } from '../../../contracts/records/automation/prWatch.ts'
import { type PrSource, reviewScopeOf } from '../../../contracts/records/git/pullRequest.ts'
import { callHost } from '../../../runtime/bridge.ts'
import type { PrFixAgent } from './choosePrFixAgent.ts'

export type WatchedPr = {
  projectId: string
  prNumber: number
  headBranch: string
  worktreePath?: string | undefined
  source?: PrSource | undefined
}

/**
 * Saves what the host does automatically for a pull request, together with the account that can read the pull
 * request, if that is known.
 */
export function savePrWatch(
  { source, worktreePath, ...pr }: WatchedPr,
  agent: PrFixAgent,
  autoMerge: boolean,
): Promise<PrWatch> {
  const order = { ...pr, ...agent, ...(worktreePath && { worktreePath }), watchEnabled: true, autoMerge }
  const reviewScope = reviewScopeOf(source)
  return reviewScope
    ? callHost('upsertForgePrWatch', { ...order, reviewScope })
    : callHost('upsertPrWatch', order)
}
