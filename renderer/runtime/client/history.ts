/*
 * Reads thread histories from the host and checks that the answers fit what was asked. Plain reads
 * go through `ask`, while bounded reads tell the host how large a page may be and go through the
 * helpers for bounded reads, which also report whether the host took part. A bounded read starts
 * with `boundedThreadHistory`, whose page supplies the cursor for older turns, and
 * `threadCompletedTurns` follows those cursors to the end. Reads that can't be continued, such as
 * a resume or a single item, ask for the largest answer the client can take and are checked for
 * identity before they are returned. The class keeps no cache itself: a caller passes in an
 * earlier page and gets it back merged with the fresh answer.
 */
import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  BoundedHistoryPageSchema,
  CompletedTurnsPageSchema,
  HistoryItemDetailsSchema,
  HistoryItemsPageSchema,
  HistoryMatchesSchema,
  HistoryResumeSchema,
  RuntimeGapAcknowledgementSchema,
  RuntimeGapReportSchema,
  ThreadPromptIndexSchema,
  UnchangedHistoryPageSchema,
  type BoundedHistoryPage,
  type CompletedTurnsPage,
  type HistoryItemDetails,
  type HistoryItemsPage,
  type HistoryMatches,
  type HistoryResume,
  type RuntimeGapAcknowledgement,
  type RuntimeGapReport,
  type ThreadPromptIndex,
} from '../../contracts/records/threads/historyPages.ts'
import type {
  ContextUsage,
  HostCompletedTurn,
  HostRuntimeItem,
} from '../../contracts/records/threads/runtimeEvent.ts'
import { ThreadSnapshotSchema, type ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { decodeCompletedTurnsCursor } from '../../contracts/wire/cursors.ts'
import { COMPACT_HISTORY, HISTORY_CACHE_VERSION } from '../../contracts/wire/historyQuery.ts'
import { BOUNDED_READS, HEADERS, SOCKET_NOTICES_VERSION } from '../../contracts/wire/names.ts'
import {
  HISTORY_PAGE_LIMIT,
  pageLimit,
  TIMELINE_ENTRY_LIMIT,
  WHOLE_READ_MAX_DECODE_BYTES,
} from '../../contracts/wire/readLimits.ts'
import { abortFailure } from './abort.ts'
import { apiPath, withQuery } from './apiPath.ts'
import {
  BoundedReadError,
  continueBounded,
  negotiateBounded,
  readBounded,
  type BoundedReadProof,
  type BoundedReadResult,
  type ByteLimits,
} from './boundedReads.ts'
import { RemoteRequestError } from './errors.ts'
import { HostProjects } from './projects.ts'

/** A cached page of a thread's history, which is used again if the host reports that nothing has changed. */
export type CachedHistory = { revision: string } & Pick<
  BoundedHistoryPage,
  'runtimeItems' | 'runtimeNextCursor' | 'completedTurns' | 'completedTurnsNextCursor' | 'contextUsage'
>

/**
 * Everything here except `signal` ends up in the query by way of `formOf`. The signal only cancels
 * the request.
 */
export type HistoryOptions = {
  /**
   * Limited to the range of `TIMELINE_ENTRY_LIMIT` before it is sent, so a request for 250 entries
   * asks for 100.
   */
  targetTimelineEntryCount?: number
  /**
   * False and undefined mean the same, as the parameter is then left out of the query.
   */
  omitScrollback?: boolean
  /** Whether the caller handles notices about gaps in the history. */
  noticesCapable?: boolean
  signal?: AbortSignal
}

export type BoundedHistoryOptions = HistoryOptions &
  ByteLimits & {
    /**
     * An earlier copy of the page, which the host needn't send again if nothing has changed. Pass true if
     * there is none yet, so that the answer can be cached.
     */
    historyCache?: true | CachedHistory
    /**
     * Adds the `COMPACT_HISTORY` parameters to the query. Details left out of a page can be read
     * for one item with `threadHistoryItem`.
     */
    compactDetails?: boolean
    completedTurnsLimit?: number
  }

export type HistoryItemsRequest = {
  threadId: string
  limit?: number
  /**
   * Asks for a continuation of an earlier page. The bounded read also needs that page as proof,
   * whereas `threadRuntimeItemsPage` sends the position as it is.
   */
  beforePosition?: number
  targetTimelineEntryCount?: number
}

type Reading = { signal?: AbortSignal }

/** The most pages that one call reads. Together they hold 10,000 turns, more than any conversation has. */
const maxTurnPages = 20

/** Reads the histories of threads. */
export class HostHistory extends HostProjects {
  /**
   * Sends no `reads` parameter, so nothing is negotiated and the answer is a plain snapshot
   * without a `negotiation` field.
   */
  threadHistory(threadId: string, { signal, ...options }: HistoryOptions = {}): Promise<ThreadSnapshot> {
    return this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/history`, { runtimePage: '1', ...formOf(options) }),
      record: ThreadSnapshotSchema,
      label: 'thread history',
      signal,
    })
  }

  threadRuntimeItemsPage(
    { threadId, limit, beforePosition, targetTimelineEntryCount }: HistoryItemsRequest,
    { noticesCapable }: { noticesCapable?: boolean } = {},
  ): Promise<HistoryItemsPage> {
    return this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/history/items`, {
        limit: pageLimit(limit, HISTORY_PAGE_LIMIT),
        beforePosition,
        ...formOf({ targetTimelineEntryCount, noticesCapable }),
      }),
      record: HistoryItemsPageSchema,
      label: 'thread history items page',
    })
  }

  /**
   * Sends the revision of the cached page, if there is one, and accepts either a full page or a
   * note that nothing has changed. In the second case the result is put together from both sides:
   * with revision `r1` cached and confirmed, the items, turns, cursors and context usage come from
   * the cache, and the rest, such as the thread and `snapshotSeq`, from the new answer.
   */
  async boundedThreadHistory(
    threadId: string,
    options: BoundedHistoryOptions = {},
  ): Promise<BoundedReadResult<BoundedHistoryPage>> {
    const { historyCache, compactDetails, completedTurnsLimit, maxBytes, maxDecodeBytes, signal } = options
    // True asks for an answer that can be cached, but there is no copy to name, so the query then
    // has `historyCache` without `historyRevision`.
    const cached = historyCache === true ? undefined : historyCache
    const { negotiation, page } = await negotiateBounded(this, {
      path: withQuery(apiPath`/api/threads/${threadId}/history`, {
        historyCache: historyCache && HISTORY_CACHE_VERSION,
        historyRevision: cached?.revision,
        ...(compactDetails && COMPACT_HISTORY),
        reads: BOUNDED_READS,
        runtimePage: '1',
        completedTurnsLimit: pageLimit(completedTurnsLimit, HISTORY_PAGE_LIMIT),
        ...formOf(options),
        maxBytes,
        maxDecodeBytes,
      }),
      record: HistoryAnswerSchema,
      what: 'thread history',
      signal,
    })
    // A full page needs no merging. The cast is needed because the schema also admits the
    // unchanged form, which this check has just ruled out.
    if (!page.historyCache?.unchanged) return { negotiation, page } as BoundedReadResult<BoundedHistoryPage>
    // The host must confirm the very revision that was sent, for the very thread that was asked
    // about. Otherwise old items would be shown under a thread or revision they don't belong to.
    const isKept = page.thread?.id === threadId && page.historyCache.revision === cached?.revision
    // An unchanged answer has no items of its own, so without a matching cached page there is
    // nothing to return. It is refused even if the host didn't negotiate limits, as the cache is
    // only used in bounded reads.
    if (negotiation !== 'bounded' || !cached || !isKept) {
      throw new BoundedReadError(
        'bounded_response_invalid',
        'History cache validation has no matching payload.',
      )
    }
    // The arrays are passed on without copying, so the returned page shares them with the caller's
    // cached page, and changing one changes the other.
    const { runtimeItems, runtimeNextCursor, completedTurns, completedTurnsNextCursor, contextUsage } = cached
    return {
      negotiation,
      page: {
        ...page,
        runtimeItems,
        runtimeNextCursor,
        completedTurns,
        completedTurnsNextCursor,
        contextUsage,
      },
    }
  }

  async boundedThreadHistoryItems(
    request: HistoryItemsRequest &
      ByteLimits & {
        /**
         * The earlier page from which `beforePosition` was taken. It shows whether the host can limit the
         * size of pages.
         */
        after?: BoundedReadProof
        compactDetails?: boolean
        noticesCapable?: boolean
        signal?: AbortSignal
      },
  ): Promise<BoundedReadResult<HistoryItemsPage>> {
    const { threadId, beforePosition, after, compactDetails, maxBytes, maxDecodeBytes, signal } = request
    // Compared with undefined, so that position 0 also counts as a continuation. The check comes
    // before the request is built, and a caller who forgets `after` therefore gets an error
    // without the host being asked.
    if (beforePosition !== undefined && !after) {
      throw new Error(
        'A bounded history-items beforePosition is a continuation: pass the bounded page it came from as `after`.',
      )
    }
    const read = {
      path: withQuery(apiPath`/api/threads/${threadId}/history/items`, {
        ...(compactDetails && COMPACT_HISTORY),
        reads: BOUNDED_READS,
        limit: pageLimit(request.limit, HISTORY_PAGE_LIMIT),
        beforePosition,
        ...formOf(request),
        maxBytes,
        maxDecodeBytes,
      }),
      record: HistoryItemsPageSchema,
      what: 'thread history items page',
      signal,
    }
    // For a first page `after` may be undefined. For later pages it carries over what the host
    // showed about its limits on the page before.
    return continueBounded(this, read, after)
  }

  /**
   * Reads one page of completed turns. The method is async, so an invalid cursor shows up as a
   * rejected promise like a failed request does, and not as an exception thrown at the call.
   */
  async boundedThreadTurns(
    request: ByteLimits & {
      threadId: string
      cursor?: string
      limit?: number
      noticesCapable?: boolean
      signal?: AbortSignal
    },
  ): Promise<CompletedTurnsPage> {
    const { threadId, cursor, limit, noticesCapable, maxBytes, maxDecodeBytes, signal } = request
    // Throws if the cursor is invalid, since the host would only reject it.
    if (cursor !== undefined) decodeCompletedTurnsCursor(cursor)
    // The cursor is sent just as the caller gave it. Decoding it above serves only as a check, and
    // its result is dropped.
    return readBounded(this, {
      path: withQuery(apiPath`/api/threads/${threadId}/turns`, {
        reads: BOUNDED_READS,
        limit: pageLimit(limit, HISTORY_PAGE_LIMIT),
        cursor,
        ...formOf({ noticesCapable }),
        maxBytes,
        maxDecodeBytes,
      }),
      record: CompletedTurnsPageSchema,
      what: 'completed turns page',
      declaredOnly: true,
      signal,
    })
  }

  /**
   * Returns all completed turns, or throws if there are too many, since a truncated history would look
   * complete.
   */
  async threadCompletedTurns(threadId: string): Promise<HostCompletedTurn[]> {
    // The largest page size keeps the number of requests low and also sets the budget: 20 pages of
    // 500 turns make 10,000.
    const limit = HISTORY_PAGE_LIMIT.max
    const history = await this.boundedThreadHistory(threadId, {
      completedTurnsLimit: limit,
      omitScrollback: true,
    })
    // Starts with the turns that came with the history, so this first page counts towards
    // `maxTurnPages`. A missing list is treated as empty.
    const pages = [history.page.completedTurns ?? []]
    // Older turns are only requested from a host that negotiated limits. With a legacy answer, the
    // turns it contains are taken as the whole list.
    let cursor = history.negotiation === 'bounded' ? history.page.completedTurnsNextCursor : null
    while (cursor) {
      // Only reached while there is a cursor, so a thread with exactly 20 pages still succeeds.
      // The error is thrown before a page 21 is requested.
      if (pages.length === maxTurnPages) {
        throw new RemoteRequestError(
          `Thread "${threadId}" has more completed turns than the bounded read budget (${maxTurnPages * limit}); refusing to return a partial history as complete.`,
          500,
          'completed_turns_budget_exhausted',
        )
      }
      const page: CompletedTurnsPage = await this.boundedThreadTurns({ threadId, cursor, limit })
      pages.push(page.turns)
      cursor = page.completedTurnsNextCursor
    }
    // Pages arrive newest first, but the turns within a page are already in order, so only the
    // pages are reversed. For example, pages `[c, d]` and `[a, b]` become `a, b, c, d`.
    return pages.toReversed().flat()
  }

  /** Reads the newest page, for callers that only need the thread's goal or its context usage. */
  async boundedHistoryDerivedPage(threadId: string): Promise<Partial<BoundedHistoryPage>> {
    // The callers use no turns, so the smallest useful number is requested. The result is typed as
    // partial, which makes callers provide a fallback for missing fields.
    const { page } = await this.boundedThreadHistory(threadId, {
      completedTurnsLimit: 1,
      omitScrollback: true,
    })
    return page
  }

  /**
   * Searches from the end, as the newest items come last. Only the newest page is searched, so
   * null means that this page has no goal item, not that the thread never had one.
   */
  async latestThreadGoalItem(threadId: string): Promise<HostRuntimeItem | null> {
    const { runtimeItems = [] } = await this.boundedHistoryDerivedPage(threadId)
    return runtimeItems.findLast(({ type }) => type === 'goal') ?? null
  }

  /**
   * Null stands both for a page without the field and for one where the host sent null.
   */
  async threadContextUsage(threadId: string): Promise<ContextUsage | null> {
    return (await this.boundedHistoryDerivedPage(threadId)).contextUsage ?? null
  }

  runtimeHistoryGap(threadId: string, { signal }: Reading = {}): Promise<RuntimeGapReport> {
    return this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/runtime/gap`, notices),
      record: RuntimeGapReportSchema,
      label: 'runtime history gap',
      signal,
    })
  }

  /**
   * The token goes in the body and the command id in a header, so the id is not part of what the
   * host reads as the acknowledgement itself.
   */
  acknowledgeRuntimeHistoryGap(
    threadId: string,
    { commandId, episodeToken }: { commandId: string; episodeToken: string },
    { signal }: Reading = {},
  ): Promise<RuntimeGapAcknowledgement> {
    return this.ask({
      method: 'POST',
      path: withQuery(apiPath`/api/threads/${threadId}/runtime/gap/acknowledge`, notices),
      body: { episodeToken },
      headers: { [HEADERS.commandId]: commandId },
      mutation: true,
      record: RuntimeGapAcknowledgementSchema,
      label: 'runtime history gap acknowledgement',
      signal,
    })
  }

  /** Reads the changes in a thread since the cursor of an earlier page. */
  async resumeThreadHistory(
    threadId: string,
    cursor: string,
    { afterSeq, signal, ...options }: Omit<HistoryOptions, 'noticesCapable'> & { afterSeq?: number } = {},
  ): Promise<HistoryResume> {
    // The notices parameter is always sent here, through `#wholeRead`, which is why the options
    // leave out `noticesCapable`. `afterSeq` is passed on unchanged, next to the cursor.
    const resume = await this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/history/changes`, {
        reads: BOUNDED_READS,
        cursor,
        ...COMPACT_HISTORY,
        ...this.#wholeRead(),
        afterSeq,
        ...formOf(options),
      }),
      record: HistoryResumeSchema,
      label: 'thread history resume',
      signal,
    })
    // The signal may be aborted after the answer has arrived. Checking again makes sure that a
    // caller who has cancelled gets a rejection and not a late result.
    if (signal?.aborted) throw abortFailure(signal)
    // The schema only checks the shape of the answer. This checks that its contents belong to the
    // thread and are in order, and it must come before the caller can apply any events.
    checkResume(threadId, resume)
    return resume
  }

  threadPromptIndex(threadId: string, { signal }: Reading = {}): Promise<ThreadPromptIndex> {
    const path = apiPath`/api/threads/${threadId}/history/prompts`
    return this.ask({ path, record: ThreadPromptIndexSchema, label: 'history prompt index', signal })
  }

  threadHistoryMatches(
    threadId: string,
    query: string,
    caseSensitive: boolean,
    { signal }: Reading = {},
  ): Promise<HistoryMatches> {
    // A search that ignores case leaves out `caseSensitive` altogether instead of sending false.
    return this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/history/matches`, {
        query,
        caseSensitive: caseSensitive || undefined,
      }),
      record: HistoryMatchesSchema,
      label: 'history matches',
      signal,
    })
  }

  /** Reads an item with the details that pages omit. */
  async threadHistoryItem(threadId: string, itemId: string, reading?: Reading): Promise<HostRuntimeItem> {
    // Goes through the method below, so the check of the item's identity and the check for a late
    // abort apply here too.
    return (await this.threadHistoryLocatedItem(threadId, itemId, reading)).item
  }

  async threadHistoryLocatedItem(
    threadId: string,
    itemId: string,
    { signal }: Reading = {},
  ): Promise<HistoryItemDetails> {
    const details = await this.ask({
      path: withQuery(apiPath`/api/threads/${threadId}/history/items/${itemId}`, this.#wholeRead()),
      record: HistoryItemDetailsSchema,
      label: 'history item details',
      signal,
    })
    if (signal?.aborted) throw abortFailure(signal)
    // The details would otherwise be attached to the wrong item: a request for `i1` that is
    // answered with `i2` must fail.
    if (details.item.id !== itemId) throw new Error('History detail response has a different item identity.')
    return details
  }

  /**
   * The limits for reads that can't be continued with further pages. The answer may be as large as this
   * client can handle.
   */
  #wholeRead() {
    // `maxDecodeBytes` is a fixed constant, while `maxBytes` follows the limit that this client
    // has for response bodies.
    return { ...notices, maxBytes: this.maxResponseBodyBytes, maxDecodeBytes: WHOLE_READ_MAX_DECODE_BYTES }
  }
}

/**
 * Spread into a query to tell the host which version of notices the caller understands.
 */
const notices = { notices: SOCKET_NOTICES_VERSION }

/**
 * Covers both answers to a history request that may name a cached revision. `boundedThreadHistory`
 * tells them apart by `historyCache.unchanged`.
 */
const HistoryAnswerSchema = lazy(() => z.union([UnchangedHistoryPageSchema, BoundedHistoryPageSchema]))

/**
 * Turns the shared options into query parameters. Callers may pass larger objects, such as a whole
 * request, as only these three fields are picked. Options that are unset or false give undefined
 * or no key at all, so they don't appear in the query.
 */
function formOf({ targetTimelineEntryCount, omitScrollback, noticesCapable }: HistoryOptions) {
  return {
    ...(targetTimelineEntryCount !== undefined && {
      targetTimelineEntryCount: pageLimit(targetTimelineEntryCount, TIMELINE_ENTRY_LIMIT),
    }),
    omitScrollback: omitScrollback || undefined,
    ...(noticesCapable && notices),
  }
}

/**
 * Throws unless the answer belongs to the thread and its batches are in order. A snapshot replaces
 * the history as a whole and has no batches, so only its thread is checked.
 */
function checkResume(threadId: string, resume: HistoryResume): void {
  const thread = resume.kind === 'snapshot' ? resume.snapshot.thread : resume.thread
  const batches = resume.kind === 'snapshot' ? [] : resume.batches
  // Three things make an answer foreign: another thread, a batch beyond the announced end, or a
  // single event of another thread. With `snapshotSeq` 8, a batch with 9 is refused and one with 8
  // is accepted. The end is only compared for answers of kind `events`.
  const isOther =
    thread.id !== threadId ||
    (resume.kind === 'events' && batches.some(({ seq }) => seq > resume.snapshotSeq)) ||
    batches.some(({ events }) => events.some((event) => event.threadId !== threadId))
  if (isOther) throw new Error('History resume response has a different thread or sequence identity.')
  // Each batch is compared with the one before it, and the first with 0. Equal numbers and gaps
  // pass, so 5, 5, 7 is accepted, while 5, 7, 6 fails at the last batch.
  if (batches.some(({ seq }, index) => seq < (batches[index - 1]?.seq ?? 0))) {
    throw new Error('History resume response is out of sequence.')
  }
}
