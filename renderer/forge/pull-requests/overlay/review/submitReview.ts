import type { PrDetails, PrReview, PrSource } from '../../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../../contracts/records/projects/location.ts'
import { t } from '../../../../frame/text/t.ts'
import { forgePullRequestApi, pullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { isOutcomeUncertainError } from '../../../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import type { SentReview } from './usePrDraftCommentStore.ts'

/** A review to send. Its comments belong to the commit in `headSha`. */
export type Review = SentReview & {
  on: { projectLocation: ProjectLocation; prNumber: number }
  source: PrSource | undefined
  headSha: string | undefined
}

/** Sends a review once. If the answer is lost, checks whether the review has arrived. */
export async function submitReview(review: Review): Promise<void> {
  try {
    await send(review)
  } catch (error) {
    if (!isOutcomeUncertainError(error)) throw error
    const reviews = await readReviewsAgain(review)
    if (!reviews) {
      const text = t('The review may have been sent. Reload the pull request before you send it again.')
      throw new Error(text, { cause: error })
    }
    if (!hasArrived(review, reviews, review.source)) throw error
  }
}

export async function readConversation(on: Review['on'], source: PrSource | undefined) {
  const api = pullRequestApi(source)
  const [{ details }, { threads }] = await Promise.all([api.details(on), api.threads(on)])
  return { reviews: details.reviews, reviewThreads: threads }
}

/**
 * How long to check whether a review has arrived after its answer was lost. The user has to wait for it,
 * because a review that is sent twice can't be undone. A lost connection to the host is usually back within a
 * minute.
 */
const PATIENCE_MS = 90_000
const PAUSE_MS = 2500

async function readReviewsAgain({ on, source }: Review): Promise<readonly PrReview[] | undefined> {
  const deadline = Date.now() + PATIENCE_MS
  while (Date.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    const answer = await pullRequestApi(source)
      .details(on)
      .catch(() => undefined)
    if (answer) return answer.details.reviews
  }
  return undefined
}

async function send({ on, source, decision, body, drafts, headSha }: Review): Promise<void> {
  // If the review approves the code or has comments on lines, send the commit that the user has seen with it.
  // The host then refuses the review if there are newer commits. Other reviews don't need this.
  const isOfHead = drafts.length > 0 || (decision === 'approve' && source?.capabilities.reviewDrafts)
  if (!isOfHead || !source || !headSha) {
    await pullRequestApi(source).review({ ...on, decision, body })
    return
  }
  const comments = drafts.map(({ path, side, line, body: text }) => ({ path, side, line, body: text }))
  const request = { ...on, decision, body, expectedHeadSha: headSha, comments }
  await forgePullRequestApi(source).submitDraft(request)
}

const STATES = { comment: 'COMMENTED', approve: 'APPROVED', 'request-changes': 'CHANGES_REQUESTED' } as const

/**
 * Whether a review has arrived although the forge never confirmed it. Also looks for its comments on lines,
 * because forges report each later reply in a thread as a review without text, which could be mistaken for
 * it.
 */
export function hasArrivedWhole(
  sent: SentReview,
  { reviews, reviewThreads = [] }: Pick<PrDetails, 'reviews' | 'reviewThreads'>,
  source: PrSource | undefined,
): boolean {
  const isThere = ({ path, body }: SentReview['drafts'][number]) =>
    reviewThreads.some(
      (thread) => thread.path === path && thread.comments.some((one) => one.body.trim() === body.trim()),
    )
  return hasArrived(sent, reviews, source) && sent.drafts.every(isThere)
}

/**
 * Whether the forge has a new review that matches the sent one. Also compares decision and author, because
 * many reviews have no text.
 */
function hasArrived(
  { decision, body: text, earlier }: SentReview,
  reviews: readonly PrReview[],
  source: PrSource | undefined,
): boolean {
  const login = source?.account?.login
  return reviews.some(
    ({ id, author, state, body }) =>
      earlier.every((one) => one.id !== id) &&
      state === STATES[decision] &&
      (login === undefined || author.login === login) &&
      body.trim() === text.trim(),
  )
}
