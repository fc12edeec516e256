import * as z from 'zod'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { PrDetailsSchema, PrSummarySchema } from '../../contracts/records/git/pullRequest.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../app/store.ts'
import { branchPrKey, listedPrKey, mainBranchPrKey, prDetailsKey, worktreeKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { reportHydrationFailure } from './reportHydrationFailure.ts'

const reportSchema = () =>
  z.object({
    projectId: z.string(),
    prNumber: z.number(),
    headBranch: z.string(),
    worktreePath: z.string().nullish(),
    pr: PrSummarySchema,
    details: PrDetailsSchema.nullish(),
  })
export type PrWatchStatus = z.infer<ReturnType<typeof reportSchema>>

/** Applies what the host reports about the pull requests it watches. Returns a function that stops this. */
export function watchPrWatchStatus(): () => void {
  const stop = readBridge()?.onPrWatchStatus?.((value) => {
    const report = reportSchema().safeParse(value)
    if (report.success) applyPrWatchStatusEvent(report.data)
    else reportHydrationFailure(report.error)
  })
  return () => stop?.()
}

export function applyPrWatchStatusEvent(report: PrWatchStatus): void {
  const { prData, statuses, setPrDataBatch, setPrDetails } = useGitStatusStore.getState()
  const { projectId, pr, details } = report
  const isOnHeadBranch = statuses[projectId]?.branch === report.headBranch
  const keys = prWatchStatusKeys(report, isOnHeadBranch, useAppStore.getState().threads)
  const listed = listedPrKey(projectId, report.headBranch, pr.number)
  if (prData[listed]) keys.push(listed)
  // Skip keys under which a different pull request is stored, because this report isn't about that one.
  const open = keys.filter((key) => !prData[key] || prData[key].number === pr.number)
  setPrDataBatch(Object.fromEntries(open.map((key) => [key, pr])))
  if (details) setPrDetails(prDetailsKey(projectId, report.prNumber), details)
}

/**
 * Returns every key under which the pull request is shown: its branch, the project's folder, and worktrees on
 * the branch.
 */
export function prWatchStatusKeys(
  { projectId, prNumber, headBranch, worktreePath }: PrWatchStatus,
  isOnHeadBranch: boolean,
  threads: readonly Thread[],
): string[] {
  const worktrees = threads.flatMap((thread) => {
    const isOfPr = thread.worktreeBranch === headBranch || thread.prNumber === prNumber
    return thread.projectId === projectId && isOfPr && thread.worktreePath ? thread.worktreePath : []
  })
  const paths = new Set(worktreePath ? [worktreePath, ...worktrees] : worktrees)
  return [
    branchPrKey(projectId, headBranch),
    ...(isOnHeadBranch ? [mainBranchPrKey(projectId)] : []),
    ...[...paths].map((path) => worktreeKey(projectId, path)),
  ]
}
