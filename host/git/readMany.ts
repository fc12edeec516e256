import type { ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import type { CheckoutReads } from './checkoutReads.ts'
import type { SourceBranch } from './sourceBranches.ts'

/*
 * Reads the Git state of several folders or branches for a single request. If one can't be read, the result
 * leaves it out, and clients keep its previous state.
 */

/** Each read starts its own processes, so running more at once would only slow all of them down. */
const AT_ONCE = 4

export async function readStatuses(
  reads: CheckoutReads,
  folders: readonly string[],
  options: Parameters<CheckoutReads['status']>[1],
): Promise<Record<string, GitStatusEntry>> {
  return readEach(folders, (folder) => reads.status(folder, { ...options, mayBeStale: true }))
}

export async function readSourceBranches(
  reads: CheckoutReads,
  folder: string,
  branches: readonly string[],
): Promise<Record<string, SourceBranch>> {
  return readEach(branches, (branch) => reads.sourceBranch(folder, branch, { mayBeStale: true }))
}

export async function readProjectSnapshot(
  reads: CheckoutReads,
  folder: string,
  signal: AbortSignal,
): Promise<ProcedureResult<'gitProjectSnapshot'>> {
  const orNothing = <T>(read: Promise<T>) => read.catch(() => undefined)
  const [status, branches, worktrees] = await Promise.all([
    reads.status(folder, { signal }),
    orNothing(reads.branches(folder)),
    orNothing(reads.worktrees(folder)),
  ])
  return { status, ...(branches && { branches }), ...(worktrees && { worktrees }) }
}

async function readEach<T>(
  keys: readonly string[],
  read: (key: string) => Promise<T>,
): Promise<Record<string, T>> {
  const results: Record<string, T> = {}
  const waiting = [...new Set(keys)]
  const readNext = async () => {
    for (let key = waiting.shift(); key !== undefined; key = waiting.shift()) {
      const result = await read(key).catch(() => undefined)
      if (result !== undefined) results[key] = result
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, readNext))
  return results
}
