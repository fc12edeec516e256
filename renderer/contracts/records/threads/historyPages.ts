import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import { BOUNDED_READS } from '../../wire/names.ts'
import { HostCompletedTurnSchema, HostRuntimeItemSchema } from './runtimeEvent.ts'
import { ThreadSchema } from './thread.ts'
import { ThreadSnapshotSchema } from './threadSnapshot.ts'

/* The pages in which a host returns a thread's history. */

/** Reports events that the host couldn't store, or a history that it couldn't read. */
export const RuntimeNoticeSchema = lazy(() =>
  z.looseObject({
    source: text,
    reason: text,
    refusedEvents: count,
    refusedBytes: count,
  }),
)

/** A gap in the history that the user has not acknowledged yet. */
export const RuntimeGapSchema = lazy(() =>
  z.looseObject({
    token: nonEmpty,
    refusedEvents: count,
    refusedBytes: count,
  }),
)

const runtimeNotice = lazy(() => RuntimeNoticeSchema.nullish())

export const RuntimeGapReportSchema = lazy(() =>
  z.looseObject({
    gap: RuntimeGapSchema.nullable(),
    notice: runtimeNotice,
  }),
)
export type RuntimeGapReport = z.infer<typeof RuntimeGapReportSchema>

export const RuntimeGapAcknowledgementSchema = lazy(() =>
  z.looseObject({
    /**
     * `stale` if more events were lost since the client read about the gap that it acknowledges. `current` is
     * the gap as it is now.
     */
    outcome: z.enum(['applied', 'already', 'stale']),
    notice: runtimeNotice,
    current: RuntimeGapSchema.nullish(),
  }),
)
export type RuntimeGapAcknowledgement = z.infer<typeof RuntimeGapAcknowledgementSchema>

const reads = lazy(() => z.literal(BOUNDED_READS))

/**
 * Items are ordered from old to new. `nextCursor` is the position at which the next page, with older items,
 * ends.
 */
export const HistoryItemsPageSchema = lazy(() =>
  z.looseObject({
    items: z.array(HostRuntimeItemSchema),
    nextCursor: count.nullable(),
    historyProjection: text.optional(),
    reads: reads.optional(),
    runtimeNotice,
  }),
)
export type HistoryItemsPage = z.infer<typeof HistoryItemsPageSchema>

export const BoundedHistoryPageSchema = lazy(() =>
  ThreadSnapshotSchema.extend({
    reads,
    runtimeNotice,
    /**
     * If the client caches this page, it sends the `revision` with its next request. The host then only
     * returns the page again if it has changed.
     */
    historyCache: z.looseObject({ unchanged: flag.optional(), revision: nonEmpty }).optional(),
  }),
)
export type BoundedHistoryPage = z.infer<typeof BoundedHistoryPageSchema>

/** Sent instead of a page that the client has cached and that hasn't changed. */
export const UnchangedHistoryPageSchema = lazy(() =>
  BoundedHistoryPageSchema.partial().extend({
    reads,
    thread: ThreadSchema,
    snapshotSeq: count,
    historyCache: z.looseObject({ unchanged: z.literal(true), revision: nonEmpty }),
  }),
)

export const CompletedTurnsPageSchema = lazy(() =>
  z.looseObject({
    reads,
    turns: z.array(HostCompletedTurnSchema),
    completedTurnsNextCursor: nonEmpty.nullable(),
  }),
)
export type CompletedTurnsPage = z.infer<typeof CompletedTurnsPageSchema>

/**
 * The events that a client missed, or a new snapshot if there are too many. The client validates each event
 * separately, so they are loosely typed here.
 */
export const HistoryResumeSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.looseObject({ kind: z.literal('snapshot'), snapshot: ThreadSnapshotSchema }),
    z.looseObject({
      kind: z.literal('events'),
      thread: ThreadSchema,
      snapshotSeq: count,
      batches: z.array(
        z.looseObject({
          seq: count,
          events: z.array(z.looseObject({ threadId: nonEmpty, type: nonEmpty })),
        }),
      ),
      /** The latest completed turns, because the events don't contain when a turn started and ended. */
      completedTurns: z.array(HostCompletedTurnSchema).optional(),
      runtimeResumeCursor: nonEmpty.optional(),
      runtimeNotice,
    }),
  ]),
)
export type HistoryResume = z.infer<typeof HistoryResumeSchema>

/** All user messages of a thread, for a menu to jump to them. */
export const ThreadPromptIndexSchema = lazy(() =>
  z.looseObject({ prompts: z.array(z.looseObject({ itemId: nonEmpty, position: count, text })) }),
)
export type ThreadPromptIndex = z.infer<typeof ThreadPromptIndexSchema>

/** The messages that contain the searched text, oldest first, with the number of matches in each. */
export const HistoryMatchesSchema = lazy(() =>
  z.looseObject({ matches: z.array(z.looseObject({ itemId: nonEmpty, count })) }),
)
export type HistoryMatches = z.infer<typeof HistoryMatchesSchema>

/** One complete item, with the details that history pages leave out, and its position in the history. */
export const HistoryItemDetailsSchema = lazy(() =>
  z.looseObject({ item: HostRuntimeItemSchema, position: count.optional() }),
)
export type HistoryItemDetails = z.infer<typeof HistoryItemDetailsSchema>
