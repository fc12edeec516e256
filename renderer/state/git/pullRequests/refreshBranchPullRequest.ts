import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { prBecameMerged } from '../gitEquality.ts'
import { prDetailsKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import type { BranchTarget } from './branchTargets.ts'
import { fetchBranchPullRequest } from './pollPullRequests.ts'
import { prSourceKey, pullRequestApi } from './pullRequestApi.ts'

const store = useGitStatusStore.getState
const latestCalls = new Map<string, BranchTarget>()

/**
 * Reads a branch's pull request with its details. If there are several calls for one key, only the latest one
 * stores its result. Resolves with what is stored afterwards, or with undefined if the read failed.
 */
export async function refreshBranchPullRequest(target: BranchTarget): Promise<PrSummary | null | undefined> {
  const call = { ...target }
  const { projectId, projectLocation, prKey } = call
  const held = () => store().prData[prKey]
  let seen = held()
  const isCurrent = () => latestCalls.get(prKey) === call && held() === seen
  function clearDetails(): void {
    if (seen) store().clearPrCache(prDetailsKey(projectId, seen.number))
  }

  latestCalls.set(prKey, call)
  try {
    const fetched = await fetchBranchPullRequest(call, projectId)
    if (!isCurrent() || prBecameMerged(held(), fetched, seen)) return held()
    if (!fetched || prSourceKey(fetched.source) !== prSourceKey(seen?.source)) clearDetails()
    store().setPrData(prKey, fetched)
    seen = held()
    if (!fetched) return null

    const { source, number: prNumber } = fetched
    const { details } = await pullRequestApi(source).details({ projectLocation, prNumber })
    if (!isCurrent()) return held()
    if (details.source && prSourceKey(details.source) !== prSourceKey(source)) {
      throw new Error(t('forge.repositoryChanged'))
    }
    store().setPrDetails(prDetailsKey(projectId, prNumber), details)
    return held()
  } catch (error) {
    if (!isCurrent() || !isOtherRepository(error)) return undefined
    clearDetails()
    store().setPrData(prKey, null)
    return null
  } finally {
    if (latestCalls.get(prKey) === call) latestCalls.delete(prKey)
  }
}

export function cancelBranchRefreshes(projectId: string): void {
  for (const [prKey, call] of latestCalls) if (call.projectId === projectId) latestCalls.delete(prKey)
}

/**
 * Whether the error shows that the stored data belongs to another repository or account, and therefore must
 * not stay on screen.
 */
function isOtherRepository(error: unknown): boolean {
  const texts = [t('forge.repositoryChanged'), t('forge.hostMismatch'), t('forge.accountMismatch')]
  return texts.includes(translateErrorMessage(error))
}
