import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { withFlag } from '../actions/runPanelAction.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import type { Review } from '../reviewTarget.ts'

export function initGitRepository(review: Review): Promise<boolean> {
  return setUp(review, callHost('gitInit', { projectLocation: review.projectLocation }))
}

export function addGitRemote(review: Review, remote: string, url: string): Promise<boolean> {
  return setUp(review, callHost('gitAddRemote', { projectLocation: review.projectLocation, remote, url }))
}

/** Nothing may be committed meanwhile: it would land on the other branch. */
export function switchBranch(review: Review, branch: string, createNew: boolean): Promise<boolean> {
  const { projectLocation } = review
  return withFlag(review, 'isSyncing', () =>
    setUp(review, callHost('gitSwitchBranch', { projectLocation, branch, createNew })),
  )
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
