/*
 * Merges the events, commits, reviews, comments and threads of a pull request into one list sorted
 * by time, and matches entries to a filter. Ids carry their type as a prefix, so duplicates within
 * a source collapse while equal ids from different sources stay apart.
 */
import type {
  PrComment,
  PrCommit,
  PrDetails,
  PrReview,
  PrReviewThread,
  PrTimelineEvent,
} from '../../../../contracts/records/git/pullRequest.ts'
import { isReviewShown } from '../summary/conversation.ts'

/**
 * Hides TypeScript's built-in `Record` within this module.
 */
type Record =
  | { type: 'event'; event: PrTimelineEvent }
  | { type: 'commit'; commit: PrCommit }
  | { type: 'review'; review: PrReview }
  | { type: 'comment'; comment: PrComment }
  | { type: 'thread'; thread: PrReviewThread; first: PrComment }

export type PrTimelineEntry = Record & {
  id: string
  at: string
  /** NaN if the date can't be parsed. */
  time: number
}

/** Returns all events, oldest first. Those without a date come last. */
export function buildPrTimelineEntries(details: PrDetails | undefined): PrTimelineEntry[] {
  if (!details) return []
  const entries = new Map<string, PrTimelineEntry>()
  function add(id: string, at: string, record: Record): void {
    // The first entry with an id wins.
    if (!entries.has(id)) entries.set(id, { ...record, id, at, time: Date.parse(at) })
  }
  // The final sort is stable, so entries with equal times keep the order in which they are added.
  // Moving `opened` to the front keeps it ahead of anything with the same time.
  const events = (details.timeline ?? []).toSorted(
    (a, b) => Number(b.kind === 'opened') - Number(a.kind === 'opened'),
  )
  for (const event of events) add(`event:${event.id}`, event.createdAt, { type: 'event', event })
  for (const commit of details.commits)
    add(`commit:${commit.oid}`, commit.authoredDate, { type: 'commit', commit })
  for (const review of details.reviews.filter(isReviewShown))
    add(`review:${review.id}`, review.submittedAt, { type: 'review', review })
  for (const comment of details.comments)
    add(`comment:${comment.id}`, comment.createdAt, { type: 'comment', comment })
  for (const thread of details.reviewThreads ?? []) {
    // A thread is dated by its first comment; one without comments has no date or text to show.
    const [first] = thread.comments
    if (first) add(`thread:${thread.id}`, first.createdAt, { type: 'thread', thread, first })
  }
  const rank = ({ time }: PrTimelineEntry) => (Number.isNaN(time) ? Infinity : time)
  // Two undated entries both rank as Infinity, and Infinity minus Infinity is NaN, so equal ranks
  // are compared first.
  return [...entries.values()].toSorted((a, b) => (rank(a) === rank(b) ? 0 : rank(a) - rank(b)))
}

export type TimelineFilter = 'all' | 'events' | 'commits' | 'reviews'

/**
 * `all` has no list here, so the lookup below falls back to true for it.
 */
const TYPES: { [Filter in TimelineFilter]?: readonly PrTimelineEntry['type'][] } = {
  events: ['event'],
  commits: ['commit'],
  reviews: ['review', 'comment', 'thread'],
}

export const matchesTimelineFilter = ({ type }: PrTimelineEntry, filter: TimelineFilter): boolean =>
  TYPES[filter]?.includes(type) ?? true
