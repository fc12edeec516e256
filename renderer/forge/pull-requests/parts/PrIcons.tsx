/*
 * Turns the state, the checks and the review decision of a pull request into small icons. The
 * exported components only choose an icon, a translated label and a colour, and `Sign` draws the
 * result. Checks and reviews that have nothing to report render nothing, so callers can place
 * these components without testing first.
 */
import {
  CircleCheck,
  CircleDot,
  CircleX,
  Clock,
  type LucideIcon,
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  MessageCircleWarning,
  UserRoundCheck,
} from 'lucide-react'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../frame/text/t.ts'
import {
  PULL_REQUEST_BADGES,
  pullRequestBadgeState,
  pullRequestDisplayState,
} from '../../../state/git/pullRequests/badgeState.ts'

/* Icons for the states of a pull request. Each has a label for screen readers. */

const STATE_ICONS: Partial<Record<string, LucideIcon>> = {
  merged: GitMerge,
  closed: GitPullRequestClosed,
  draft: GitPullRequestDraft,
}

/**
 * An undefined state, or one without its own entry such as an open pull request, gets the plain
 * `GitPullRequest` icon.
 */
export const prStateIcon = (state: string | undefined): LucideIcon =>
  STATE_ICONS[state ?? ''] ?? GitPullRequest

type Size = { className?: string }

export function PrStateIcon({ entry, className = 'size-4' }: { entry: PrSummary } & Size) {
  // The shape depends on the display state alone, while the label and colour come from the badge,
  // which also takes the checks into account. Two entries with the same shape can therefore differ
  // in colour.
  const state = pullRequestDisplayState(entry)
  const badge = PULL_REQUEST_BADGES[pullRequestBadgeState(state, entry.checksStatus, entry)]
  return (
    <Sign icon={prStateIcon(state)} label={t(badge.label)} className={`${badge.className} ${className}`} />
  )
}

export function PrChecksIcon({ status, className = 'size-3.5' }: { status: string | undefined } & Size) {
  if (status === 'SUCCESS')
    return <Sign icon={CircleCheck} label={t('Checks passed')} className={`text-success ${className}`} />
  if (status === 'FAILURE')
    return <Sign icon={CircleX} label={t('Checks failed')} className={`text-danger ${className}`} />
  if (status === 'PENDING')
    return <Sign icon={Clock} label={t('Checks running')} className={`text-warning ${className}`} />
  // Without a status, or with an unknown one, no icon is shown.
  return null
}

type ReviewProps = { decision: string | undefined; requested: boolean } & Size

export function PrReviewIcon({ decision, requested, className = 'size-3.5' }: ReviewProps) {
  if (decision === 'APPROVED')
    return <Sign icon={UserRoundCheck} label={t('Approved')} className={`text-success ${className}`} />
  if (decision === 'CHANGES_REQUESTED') {
    const label = t('Changes requested')
    return <Sign icon={MessageCircleWarning} label={label} className={`text-warning ${className}`} />
  }
  // A decision wins over a request: with `APPROVED` and `requested` both set, the approval is
  // shown.
  if (!requested) return null
  return (
    <Sign icon={CircleDot} label={t('Your review is requested')} className={`text-accent ${className}`} />
  )
}

function Sign({ icon: Icon, label, className }: { icon: LucideIcon; label: string; className: string }) {
  return <Icon role="img" aria-label={label} className={`shrink-0 ${className}`} />
}
