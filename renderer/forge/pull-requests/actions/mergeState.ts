import {
  IN_MERGE_QUEUE,
  type PrCapabilities,
  type PrDetails,
  type PrMergeMethod,
  PR_MERGE_METHODS,
  type PrSummary,
} from '../../../contracts/records/git/pullRequest.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import {
  prIsAwaitingReview,
  prIsPendingChecksBlock,
  PULL_REQUEST_BADGES,
  pullRequestBadgeState,
  pullRequestDisplayState,
} from '../../../state/git/pullRequests/badgeState.ts'
import { checksOfHead, combineChecksStatus } from '../../../state/git/pullRequests/ciChecks.ts'

/** The state of a pull request as the merge controls show it. */
export type PrMergeStateSummary = {
  /** `draft`, `open`, `merged` or `closed`. Undefined without a pull request. */
  state: string | undefined
  capabilities: PrCapabilities | undefined
  mergeMethods: readonly PrMergeMethod[]
  preferredMethod: PrMergeMethod
  combinedChecksStatus: string | undefined
  /** As reported by the forge, like `mergeable` and `reviewDecision`. */
  mergeStateStatus: string | undefined
  mergeable: string | undefined
  reviewDecision: string | undefined
  /** The CSS class with the colour of the label. */
  tone: string
  statusLabel: string | undefined
  isPendingChecksBlock: boolean
  isAwaitingReview: boolean
  /** Whether the merge is only waiting for something, such as a review, and needs no change to the code. */
  isSoftBlock: boolean
  isBlocked: boolean
  blockReason: string | undefined
  /**
   * Whether the user may merge despite the block. That takes an administrator, unless only optional checks
   * have failed.
   */
  canBypass: boolean
  bypassLabel: string
  /**
   * Whether the merge needs an administrator's rights. Only use them if necessary, because they skip the
   * merge queue and every other rule.
   */
  needsAdmin: boolean
  isBehind: boolean
}

const REASONS: Record<string, Message> = {
  BLOCKED: msg("The repository's rules don't allow the merge yet."),
  BEHIND: msg("The branch isn't up to date with its base branch."),
  DIRTY: msg('The branch conflicts with its base branch.'),
  UNSTABLE: msg("Some checks haven't passed."),
  [IN_MERGE_QUEUE]: msg('The pull request will be merged when it reaches the front of the queue.'),
  HAS_HOOKS: msg('The repository runs its own checks before it accepts a merge.'),
}
/**
 * States that don't block a merge. `HAS_HOOKS` means that the forge runs its own hooks when somebody merges,
 * and only they decide whether it is allowed. If this state counted as a block, nobody could merge.
 */
const FREE = new Set(['CLEAN', 'DRAFT', 'UNKNOWN', 'HAS_HOOKS'])

export function summarizeMergeState(
  summary: PrSummary | null | undefined,
  details: PrDetails | undefined,
  storedMethod: PrMergeMethod,
): PrMergeStateSummary {
  const { reviewDecision, mergeable, mergeStateStatus } = summary ?? {}
  const state = summary ? pullRequestDisplayState(summary) : undefined
  const capabilities = (details?.source ?? summary?.source)?.capabilities
  const mergeMethods = capabilities?.mergeMethods ?? PR_MERGE_METHODS
  const combinedChecksStatus = combineChecksStatus(checksOfHead(summary, details), summary?.checksStatus)

  const isPendingChecksBlock = summary ? prIsPendingChecksBlock(combinedChecksStatus, summary) : false
  const isAwaitingReview = summary ? prIsAwaitingReview(combinedChecksStatus, summary) : false
  const effective = mergeable === 'CONFLICTING' ? 'DIRTY' : mergeStateStatus
  const isQueued = effective === IN_MERGE_QUEUE
  const isBlocked = isAwaitingReview || (effective !== undefined && !FREE.has(effective))
  const reason = effective === undefined ? undefined : REASONS[effective]
  const badge = PULL_REQUEST_BADGES[pullRequestBadgeState(state, combinedChecksStatus, summary ?? {})]
  return {
    state,
    capabilities,
    mergeMethods,
    preferredMethod: mergeMethods.includes(storedMethod) ? storedMethod : (mergeMethods[0] ?? storedMethod),
    combinedChecksStatus,
    mergeStateStatus,
    mergeable,
    reviewDecision,
    tone: badge.className,
    statusLabel: state && t(badge.label),
    isPendingChecksBlock,
    isAwaitingReview,
    isSoftBlock: isPendingChecksBlock || isAwaitingReview || isQueued,
    isBlocked,
    blockReason: reason && t(reason),
    canBypass:
      isBlocked &&
      effective !== 'DIRTY' &&
      !isQueued &&
      (capabilities?.adminMerge !== false || (effective === 'UNSTABLE' && !isAwaitingReview)),
    bypassLabel: effective === 'UNSTABLE' ? t('Merge anyway') : t("Merge and bypass the branch's rules"),
    needsAdmin: isBlocked && effective !== 'UNSTABLE',
    isBehind: mergeStateStatus === 'BEHIND',
  }
}

/** Returns the id of the CI run that a check links to. */
export function parseActionsRunId(address: string): number | null {
  const [, digits] = /\/actions\/runs\/(\d+)(?:\/|$)/.exec(parseUrl(address)?.pathname ?? '') ?? []
  const id = Number(digits)
  return Number.isSafeInteger(id) && id > 0 ? id : null
}
