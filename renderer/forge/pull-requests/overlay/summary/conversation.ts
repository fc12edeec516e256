import type {
  PrComment,
  PrDetails,
  PrReview,
  PrReviewThread,
} from '../../../../contracts/records/git/pullRequest.ts'

export type ConversationEntry =
  | { kind: 'comment'; at: string; data: PrComment }
  | { kind: 'review'; at: string; data: PrReview }
  | { kind: 'thread'; at: string; data: PrReviewThread }

/**
 * Whether the conversation shows this review. Reviews without text are hidden, unless they approve or request
 * changes.
 */
export const isReviewShown = ({ body, state }: PrReview): boolean =>
  body !== '' || state === 'APPROVED' || state === 'CHANGES_REQUESTED'

/**
 * Returns the conversation, oldest first. If entries have the same time, comments come before reviews, and
 * reviews before threads.
 */
export function buildConversationEntries(details: PrDetails | undefined): ConversationEntry[] {
  const { comments = [], reviews = [], reviewThreads = [] } = details ?? {}
  const entries: ConversationEntry[] = [
    ...comments.map((data) => ({ kind: 'comment' as const, at: data.createdAt, data })),
    ...reviews.filter(isReviewShown).map((data) => ({ kind: 'review' as const, at: data.submittedAt, data })),
    ...reviewThreads.map((data) => ({
      kind: 'thread' as const,
      at: data.comments[0]?.createdAt ?? '',
      data,
    })),
  ]
  return entries.toSorted((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0))
}

export type ConversationFilter = 'all' | 'comments' | 'reviews'

/** Review threads match both filters, because they contain comments and belong to a review. */
export const matchesConversationFilter = ({ kind }: ConversationEntry, filter: ConversationFilter): boolean =>
  filter === 'all' || kind === 'thread' || (filter === 'comments') === (kind === 'comment')
