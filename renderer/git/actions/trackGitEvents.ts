import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import type { AnalyticsProperties } from '../../threads/actions/analytics/threadConfigAnalytics.ts'
import { getTargetStatus, type ReviewTarget } from '../reviewTarget.ts'

/** Notes how the checkout stands when an action begins. The answer reports the action once it has succeeded. */
export function prepareGitEvent(review: ReviewTarget, event: 'git.commit_created' | 'git.sync_action') {
  const status = getTargetStatus(review)
  const before = {
    has_remote: status?.hasRemote === true,
    has_tracking: Boolean(status?.tracking),
    has_worktree: review.isWorktree,
  }
  return (properties: AnalyticsProperties) => captureProductEvent(event, () => ({ ...before, ...properties }))
}
