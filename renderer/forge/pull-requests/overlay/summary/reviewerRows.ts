import type {
  PrAuthor,
  PrRequestedReviewer,
  PrReview,
} from '../../../../contracts/records/git/pullRequest.ts'

export type ReviewerRow = {
  login: string
  author: PrAuthor
  /** Only set if a review is requested. */
  requested?: PrRequestedReviewer
  /** The state of the person's review, if there is one. */
  state?: string
}

/**
 * Returns the requested reviewers, followed by everyone else who has reviewed. If somebody has several
 * reviews, the last one with a decision counts.
 */
export function buildReviewerRows(
  requested: readonly PrRequestedReviewer[],
  reviews: readonly PrReview[],
  authorLogin: string | undefined,
): ReviewerRow[] {
  const byLogin = new Map<string, PrReview>()
  for (const review of reviews.toSorted((a, b) => (a.submittedAt < b.submittedAt ? -1 : 1))) {
    const login = review.author.login.toLowerCase()
    if (review.state !== 'COMMENTED' || !byLogin.has(login)) byLogin.set(login, review)
  }
  const rows = requested.map((reviewer): ReviewerRow => {
    const { login, avatarUrl } = reviewer
    const state = byLogin.get(login.toLowerCase())?.state
    return {
      login,
      author: { login, ...(avatarUrl && { avatarUrl }) },
      requested: reviewer,
      ...(state && { state }),
    }
  })
  const known = new Set([...rows.map(({ login }) => login.toLowerCase()), authorLogin?.toLowerCase()])
  const others = [...byLogin].filter(([login]) => !known.has(login))
  return [...rows, ...others.map(([, { author, state }]) => ({ login: author.login, author, state }))]
}
