/*
 * Gives each kind of timeline event an icon, a colour and a sentence. The looks are a record and
 * the sentences a switch, and both are checked against the kinds, so a new kind must be added to
 * each before the types pass. Names, labels and refs are passed to `rich` as named placeholders,
 * which lets a translation put them in a different order.
 */
import {
  CircleDot,
  GitCommitHorizontal,
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  type LucideIcon,
  Pencil,
  Tag,
  UserRoundMinus,
  UserRoundPlus,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { PrTimelineEvent } from '../../../../contracts/records/git/pullRequest.ts'
import { rich } from '../../../../frame/text/rich.ts'
import { t } from '../../../../frame/text/t.ts'
import { PrLabelChip } from '../../parts/PrLabelChip.tsx'

/**
 * `tone` is the text colour class of the icon. Some kinds share an icon and differ by tone alone,
 * such as `force-pushed` and `base-changed`.
 */
export const EVENT_LOOKS: Record<PrTimelineEvent['kind'], { Icon: LucideIcon; tone: string }> = {
  opened: { Icon: GitPullRequest, tone: 'text-success' },
  closed: { Icon: GitPullRequestClosed, tone: 'text-danger' },
  reopened: { Icon: GitPullRequest, tone: 'text-success' },
  merged: { Icon: GitMerge, tone: 'text-accent' },
  ready: { Icon: GitPullRequest, tone: 'text-success' },
  draft: { Icon: GitPullRequestDraft, tone: 'text-muted' },
  labeled: { Icon: Tag, tone: 'text-muted' },
  unlabeled: { Icon: Tag, tone: 'text-muted' },
  'review-requested': { Icon: UserRoundPlus, tone: 'text-muted' },
  'review-request-removed': { Icon: UserRoundMinus, tone: 'text-muted' },
  'force-pushed': { Icon: GitCommitHorizontal, tone: 'text-warning' },
  'base-changed': { Icon: GitCommitHorizontal, tone: 'text-muted' },
  renamed: { Icon: Pencil, tone: 'text-muted' },
  system: { Icon: CircleDot, tone: 'text-muted' },
}

/**
 * Cuts the commit ids of a force-push: `0123456789ab` becomes `0123456`.
 */
const SHORT_COMMIT = 7

const code = (text: string) => <code className="rounded-sm bg-default px-1 font-mono text-xs">{text}</code>

/**
 * Describes an event in one sentence. Returns nothing if the event lacks a detail that the sentence needs.
 */
export function eventSentence({
  kind,
  label,
  reviewer,
  fromRef,
  toRef,
  ...event
}: PrTimelineEvent): ReactNode {
  // `event` holds just the fields that aren't destructured above, such as the actor and the text.
  const actor = <b className="font-medium text-foreground">{event.actor?.login ?? t('Somebody')}</b>
  // Both values are needed, and an empty one counts as missing. With only one, the shorter
  // sentences below are used. This check is also what makes the `!` assertions on the refs hold.
  const hasRefs = Boolean(fromRef && toRef)
  switch (kind) {
    case 'opened':
      return rich('{actor} opened the pull request', { actor })
    case 'closed':
      return rich('{actor} closed it', { actor })
    case 'reopened':
      return rich('{actor} reopened it', { actor })
    case 'merged':
      return rich('{actor} merged it', { actor })
    case 'ready':
      return rich('{actor} marked it ready for review', { actor })
    case 'draft':
      return rich('{actor} converted it to a draft', { actor })
    case 'labeled':
      // Without a label this returns the missing value itself, which React renders as nothing.
      return label && rich('{actor} added {label}', { actor, label: <PrLabelChip label={label} size="xs" /> })
    case 'unlabeled':
      return (
        label && rich('{actor} removed {label}', { actor, label: <PrLabelChip label={label} size="xs" /> })
      )
    case 'review-requested':
      // A reviewer without a login is treated like no reviewer, because the sentence would have a
      // gap where the name belongs.
      return (
        reviewer?.login &&
        rich('{actor} requested a review from {reviewer}', { actor, reviewer: <b>{reviewer.login}</b> })
      )
    case 'review-request-removed':
      return (
        reviewer?.login &&
        rich('{actor} removed the review request for {reviewer}', {
          actor,
          reviewer: <b>{reviewer.login}</b>,
        })
      )
    case 'force-pushed':
      return hasRefs
        ? rich('{actor} force-pushed from {from} to {to}', {
            actor,
            from: code(fromRef!.slice(0, SHORT_COMMIT)),
            to: code(toRef!.slice(0, SHORT_COMMIT)),
          })
        : rich('{actor} force-pushed', { actor })
    case 'base-changed':
      // Branch names stay whole, unlike commit ids, because two long names can begin alike.
      return hasRefs
        ? rich('{actor} changed the base branch from {fromRef} to {toRef}', {
            actor,
            fromRef: code(fromRef!),
            toRef: code(toRef!),
          })
        : rich('{actor} changed the base branch', { actor })
    // For this kind the two refs hold the old and the new title, so they appear as quoted text and
    // not as code.
    case 'renamed':
      return hasRefs
        ? rich('{actor} changed the title from “{fromRef}” to “{toRef}”', {
            actor,
            fromRef: fromRef!,
            toRef: toRef!,
          })
        : rich('{actor} changed the title', { actor })
    // The text is the whole sentence here; the actor isn't added to it.
    case 'system':
      return event.text
    default:
      // Fails the type check if a kind has no case. At runtime, an unknown kind would be shown by
      // its raw name.
      return kind satisfies never
  }
}
