import { forEachLimited } from '../../../contracts/helpers/forEachLimited.ts'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../app/store.ts'
import { prBecameMerged } from '../gitEquality.ts'
import { worktreeKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { shownBranches } from './branchTargets.ts'
import { fetchBranchPullRequest, pullRequestOfBranch } from './pollPullRequests.ts'
import { refreshProjectPullRequests } from './refreshProjectPullRequests.ts'

const READS_AT_ONCE = 4

type Summaries = Record<string, PrSummary | null>

/**
 * Reads the project's list of pull requests, and then individually those of visible branches that are missing
 * from the list. Never rejects.
 */
export async function readShownPullRequests(
  project: Pick<Project, 'id' | 'location'>,
  { isUrgent, isCurrent }: { isUrgent: boolean; isCurrent: () => boolean },
): Promise<void> {
  const store = useGitStatusStore.getState
  if (!store().ghAvailable[project.id]) return
  const listed = (await refreshProjectPullRequests(project, { isUrgent })) ?? {}
  const before = store().prData
  const read: Summaries = {}
  await forEachLimited(shownBranches(project.id), READS_AT_ONCE, async ([key, branch]) => {
    if (!isCurrent()) return
    // If the project's list contains the branch, its pull request was already stored. Use the stored one,
    // because it may even be newer than the list.
    if (pullRequestOfBranch(listed, branch) && before[key]) read[key] = before[key]
    else read[key] = await fetchBranchPullRequest({ projectLocation: project.location, branch }, project.id)
  })
  if (!isCurrent()) return
  const { prData, setPrDataBatch } = store()
  const taken = Object.fromEntries(
    Object.entries(read).filter(
      ([key, summary]) => summary !== before[key] && !prBecameMerged(prData[key], summary, before[key]),
    ),
  )
  setPrDataBatch(taken)
  recordPrNumbers(project.id, Object.keys(read))
}

/** Stores the number of each worktree's pull request in the threads that use the worktree. */
export function recordPrNumbers(projectId: string, keys: readonly string[]): void {
  const { prData } = useGitStatusStore.getState()
  function withNumber(thread: Thread): Thread {
    const { worktreePath } = thread
    const key = thread.projectId === projectId && worktreePath && worktreeKey(projectId, worktreePath)
    if (!key || !keys.includes(key)) return thread
    const prNumber = prData[key]?.number
    return prNumber === (thread.prNumber ?? undefined) ? thread : { ...thread, prNumber }
  }
  const held = useAppStore.getState().threads
  const threads = held.map(withNumber)
  if (threads.some((thread, index) => thread !== held[index])) useAppStore.setState({ threads })
}
