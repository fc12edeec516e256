import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import type { Review } from '../reviewTarget.ts'

export function initGitRepository(review: Review): Promise<boolean> {
  return setUp(review, callHost('gitInit', { projectLocation: review.projectLocation }))
}

/** Rejects if no repository answers at the address, unless `isUnchecked` is set. */
export function addGitRemote(
  review: Review,
  remote: { remote: string; url: string; isUnchecked: boolean },
): Promise<boolean> {
  return setUp(review, callHost('gitAddRemote', { projectLocation: review.projectLocation, ...remote }))
}

async function setUp(review: Review, call: Promise<unknown>): Promise<boolean> {
  try {
    await call
    await rereadGitStatus(review)
    return true
  } catch (error) {
    // The dialog shows this error, and offers to add the remote anyway.
    if (isRecord(error) && error.code === 'no_repository_there') throw error
    showFailure(error)
    return false
  } finally {
    review.onRefresh()
  }
}
