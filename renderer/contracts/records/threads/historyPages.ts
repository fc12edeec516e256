import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import { BOUNDED_READS } from '../../wire/names.ts'
import { HostCompletedTurnSchema, HostRuntimeItemSchema } from './runtimeEvent.ts'
import { ThreadSchema } from './thread.ts'
import { ThreadSnapshotSchema } from './threadSnapshot.ts'

/* A thread's history as its host sends it, in pieces. */

/** What a host tells of events that it could not keep, or of a history that it could not read back. */
export const RuntimeNoticeSchema = lazy(() =>
  z.looseObject({
    source: text,
    reason: text,
    refusedEvents: count,
    refusedBytes: count,
  }),
)

/** A hole in the history that the user has not looked at yet. */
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
    /** `stale`: the hole has grown meanwhile, and `current` tells how it stands. */
    outcome: z.enum(['applied', 'already', 'stale']),
    notice: runtimeNotice,
    current: RuntimeGapSchema.nullish(),
  }),
)
export type RuntimeGapAcknowledgement = z.infer<typeof RuntimeGapAcknowledgementSchema>

const reads = lazy(() => z.literal(BOUNDED_READS))

/** Items run from old to new; the next page ends before the position of the cursor. */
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
    /** Given when the client keeps a copy: it may ask next time whether this revision still holds. */
    historyCache: z.looseObject({ unchanged: flag.optional(), revision: nonEmpty }).optional(),
  }),
)
export type BoundedHistoryPage = z.infer<typeof BoundedHistoryPageSchema>

/** Instead of a page that the client holds already. */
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

/** What a client missed: the events, or a new picture where there are too many. Each event is read on its own. */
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
      /** The newest: no event of a batch tells when a turn began and ended. */
      completedTurns: z.array(HostCompletedTurnSchema).optional(),
      runtimeResumeCursor: nonEmpty.optional(),
      runtimeNotice,
    }),
  ]),
)
export type HistoryResume = z.infer<typeof HistoryResumeSchema>

/** Every message of the user in a thread, to jump to. */
export const ThreadPromptIndexSchema = lazy(() =>
  z.looseObject({ prompts: z.array(z.looseObject({ itemId: nonEmpty, position: count, text })) }),
)
export type ThreadPromptIndex = z.infer<typeof ThreadPromptIndexSchema>

/** The messages in which a text stands, oldest first, and how often. */
export const HistoryMatchesSchema = lazy(() =>
  z.looseObject({ matches: z.array(z.looseObject({ itemId: nonEmpty, count })) }),
)
export type HistoryMatches = z.infer<typeof HistoryMatchesSchema>

/** One item with everything that pages leave out, and its place in the history. */
export const HistoryItemDetailsSchema = lazy(() =>
  z.looseObject({ item: HostRuntimeItemSchema, position: count.optional() }),
)
export type HistoryItemDetails = z.infer<typeof HistoryItemDetailsSchema>
