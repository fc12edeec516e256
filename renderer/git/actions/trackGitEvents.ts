import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import type { AnalyticsProperties } from '../../threads/actions/analytics/threadConfigAnalytics.ts'
import { getTargetStatus, type ReviewTarget } from '../reviewTarget.ts'

/**
 * Records the checkout's state for analytics when an action begins. Call the returned function once the
 * action has succeeded, to send the event.
 */
export function prepareGitEvent(review: ReviewTarget, event: 'git.commit_created' | 'git.sync_action') {
  const status = getTargetStatus(review)
  const before = {
    has_remote: status?.hasRemote === true,
    has_tracking: Boolean(status?.tracking),
    has_worktree: review.isWorktree,
  }
  return (properties: AnalyticsProperties) => captureProductEvent(event, () => ({ ...before, ...properties }))
}
