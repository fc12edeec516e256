import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import type { Review } from '../reviewTarget.ts'

export function initGitRepository(review: Review): Promise<boolean> {
  return setUp(review, callHost('gitInit', { projectLocation: review.projectLocation }))
}

export function addGitRemote(review: Review, remote: string, url: string): Promise<boolean> {
  return setUp(review, callHost('gitAddRemote', { projectLocation: review.projectLocation, remote, url }))
}

async function setUp(review: Review, call: Promise<unknown>): Promise<boolean> {
  try {
    await call
    await rereadGitStatus(review)
    return true
  } catch (error) {
    showFailure(error)
    return false
  } finally {
    review.onRefresh()
  }
}
