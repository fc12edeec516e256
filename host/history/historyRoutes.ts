import type {
  CompletedTurnsPage,
  HistoryItemDetails,
  HistoryItemsPage,
  HistoryMatches,
  HistoryResume,
  ThreadPromptIndex,
} from '../../renderer/contracts/records/threads/historyPages.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import {
  CursorDecodeError,
  decodeCompletedTurnsCursor,
  encodeCompletedTurnsCursor,
} from '../../renderer/contracts/wire/cursors.ts'
import { BOUNDED_READS } from '../../renderer/contracts/wire/names.ts'
import {
  HISTORY_PAGE_LIMIT,
  pageLimit,
  TIMELINE_ENTRY_LIMIT,
} from '../../renderer/contracts/wire/readLimits.ts'
import { PLAN_PROPOSAL } from '../agents/toolPayload.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { numberOf, readsCapability } from '../http/query.ts'
import { get, type Route } from '../http/route.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { deferDetails } from './deferDetails.ts'
import { referencedImageAnswer, withImageReferences } from './imageReferences.ts'
import { readItemsPage, type ItemsPage } from './itemsPage.ts'
import { findInMessages } from './findInMessages.ts'
import { messageText } from './messageText.ts'
import { searchConversations } from './searchConversations.ts'

/** Routes that read conversations: the newest page, older pages, and changes since then. */
export function createHistoryRoutes({ host, histories, feed, threads }: ThreadParts): Route[] {
  const { catalog, events } = host

  /**
   * Stores and sends pending events before a conversation is read, so that the answer contains them. If the
   * disk is full, they may be missing from the answer. That does no harm, because clients haven't received
   * these events either.
   */
  const storeGathered = () => writeIfRoom(feed.flush)

  function requireThread(threadId: string) {
    storeGathered()
    const thread = catalog.thread(threadId)
    if (thread) return thread
    throw notFound('This thread no longer exists.')
  }

  function itemsPage(threadId: string, query: URLSearchParams): ItemsPage {
    const entries = numberOf(query, 'targetTimelineEntryCount')
    const page = readItemsPage(histories.items, threadId, {
      before: numberOf(query, 'beforePosition'),
      limit: pageLimit(numberOf(query, 'limit') ?? HISTORY_PAGE_LIMIT.max, HISTORY_PAGE_LIMIT),
      entries: entries === undefined ? undefined : pageLimit(entries, TIMELINE_ENTRY_LIMIT),
      maxBytes: numberOf(query, 'maxBytes'),
    })
    const items = page.items.map((item) => withImageReferences(threadId, item))
    return { ...page, items: query.has('deferBodies') ? items.map(deferDetails) : items }
  }

  /**
   * Returns unfinished items that are older than this page of the conversation, but still matter for it: the
   * agent's plan, and sub-agents with steps in the page.
   */
  function openItemsBefore(threadId: string, { items, nextCursor }: ItemsPage): HostRuntimeItem[] {
    if (nextCursor === null) return []
    const inPage = new Set(items.map(({ id }) => id))
    const callers = new Set(items.flatMap(({ parentItemId }) => parentItemId ?? []))
    return [
      histories.items.latestOf(threadId, 'plan'),
      ...[...callers].map((itemId) => histories.items.get(threadId, itemId)),
    ]
      .filter((placed) => placed !== undefined)
      .filter(({ item }) => item.state !== 'completed' && !inPage.has(item.id))
      .toSorted((a, b) => a.position - b.position)
      .map(({ item }) => withImageReferences(threadId, item))
  }

  const newestTurns = (threadId: string, query: URLSearchParams) =>
    histories.turns.page(threadId, pageLimit(numberOf(query, 'completedTurnsLimit'), HISTORY_PAGE_LIMIT))

  /**
   * Returns a thread's current state, which a client needs even if it already has the conversation's items.
   */
  function presentState(threadId: string) {
    const thread = { ...requireThread(threadId), ...threads.liveFieldsOf(threadId) }
    const { contextUsage, backgroundTasks, followUps, pendingSteer } = histories.states.read(threadId)
    return {
      thread,
      runtimeResumeCursor: events.epoch,
      contextUsage: contextUsage ?? null,
      backgroundTasks: backgroundTasks ?? [],
      followUpQueue: followUps ?? null,
      pendingSteer: pendingSteer ?? null,
      snapshotSeq: events.seq,
    }
  }

  function snapshot(threadId: string, query: URLSearchParams): ThreadSnapshot {
    const present = presentState(threadId)
    const page = itemsPage(threadId, query)
    const goal = page.nextCursor === null ? undefined : histories.items.latestOf(threadId, 'goal')?.item
    const isGoalOlder = goal && !page.items.some(({ id }) => id === goal.id)
    const turns = newestTurns(threadId, query)
    return {
      ...present,
      runtimeItems: [...(isGoalOlder ? [goal] : []), ...page.items, ...threads.requestItems(threadId)],
      runtimeNextCursor: page.nextCursor,
      openItems: openItemsBefore(threadId, page),
      completedTurns: turns.turns,
      completedTurnsNextCursor:
        turns.nextCursor === null ? null : encodeCompletedTurnsCursor(turns.nextCursor),
    }
  }

  return [
    get('/api/threads/:threadId/history', 'session:read', ({ params, query }) => {
      const reads = readsCapability(query)
      if (!reads) return snapshot(params.threadId, query)
      storeGathered()
      const revision = `${histories.states.revision(params.threadId)}.${threads.requestItems(params.threadId).length}`
      if (query.get('historyRevision') === revision) {
        const isAtWork = histories.states.read(params.threadId).openTurnStartedAt !== undefined
        return {
          ...presentState(params.threadId),
          ...(isAtWork && { openItems: openItemsBefore(params.threadId, itemsPage(params.threadId, query)) }),
          ...reads,
          historyCache: { unchanged: true, revision },
        }
      }
      const historyCache = query.has('historyCache') ? { historyCache: { revision } } : {}
      return { ...snapshot(params.threadId, query), ...reads, ...historyCache }
    }),
    get('/api/threads/:threadId/history/items', 'session:read', ({ params, query }): HistoryItemsPage => {
      requireThread(params.threadId)
      const { items, nextCursor } = itemsPage(params.threadId, query)
      return { ...readsCapability(query), items, nextCursor }
    }),
    get('/api/threads/:threadId/history/items/:itemId', 'session:read', ({ params }): HistoryItemDetails => {
      requireThread(params.threadId)
      const placed = histories.items.get(params.threadId, params.itemId)
      if (!placed) throw notFound('This part of the conversation no longer exists.')
      return { item: placed.item, position: placed.position }
    }),
    get('/api/threads/:threadId/items/:itemId/image', 'session:read', ({ params, query }) =>
      referencedImageAnswer(histories.items.get(params.threadId, params.itemId)?.item, query),
    ),
    get('/api/threads/:threadId/history/prompts', 'session:read', ({ params }): ThreadPromptIndex => {
      requireThread(params.threadId)
      return {
        prompts: histories.items.allOf(params.threadId, 'user_message').map(({ item, position }) => ({
          itemId: item.id,
          position,
          text: messageText(item.payload.content as MessageContentPart[] | undefined),
        })),
      }
    }),
    get('/api/threads/:threadId/history/matches', 'session:read', ({ params, query }): HistoryMatches => {
      requireThread(params.threadId)
      const { items } = histories
      const messages = ['user_message', 'assistant_message', 'question_answer'].flatMap((type) =>
        items.allOf(params.threadId, type),
      )
      messages.push(...items.callsOf(params.threadId, PLAN_PROPOSAL))
      return { matches: findInMessages(messages, query.get('query') ?? '', query.has('caseSensitive')) }
    }),
    get('/api/threads/:threadId/history/changes', 'session:read', ({ params, query }): HistoryResume => {
      const thread = requireThread(params.threadId)
      const after = numberOf(query, 'afterSeq')
      const isSameRun = query.get('cursor') === events.epoch
      const missed = isSameRun && after !== undefined ? events.since(after) : undefined
      // If the whole conversation was removed, send a new snapshot. The events below can't describe that:
      // `runtime.truncated` names the last item that was kept, but here there is none.
      const isReset = missed?.some(
        ({ event }) => event.type === 'thread-reset' && event.threadId === thread.id,
      )
      if (!missed || isReset) return { kind: 'snapshot', snapshot: snapshot(params.threadId, query) }
      const batches = missed.flatMap(({ seq, event }) =>
        event.type === 'thread-runtime-events-multi'
          ? event.batches
              .filter(({ threadId }) => threadId === thread.id)
              .map((batch) => ({ seq, events: batch.events }))
          : [],
      )
      const { turns: completedTurns } = newestTurns(thread.id, query)
      const { seq: snapshotSeq, epoch: runtimeResumeCursor } = events
      return { kind: 'events', thread, snapshotSeq, batches, completedTurns, runtimeResumeCursor }
    }),
    get('/api/threads/:threadId/turns', 'session:read', ({ params, query }): CompletedTurnsPage => {
      requireThread(params.threadId)
      const limit = pageLimit(numberOf(query, 'limit'), HISTORY_PAGE_LIMIT)
      const { turns, nextCursor } = histories.turns.page(params.threadId, limit, turnsCursor(query))
      return {
        reads: BOUNDED_READS,
        turns,
        completedTurnsNextCursor: nextCursor === null ? null : encodeCompletedTurnsCursor(nextCursor),
      }
    }),
    get('/api/search/conversations', 'session:read', ({ query }) =>
      searchConversations(host, { query: query.get('query') ?? '', cursor: query.get('cursor') }),
    ),
  ]
}

function turnsCursor(query: URLSearchParams): number | undefined {
  const cursor = query.get('cursor')
  try {
    return cursor === null ? undefined : decodeCompletedTurnsCursor(cursor)
  } catch (error) {
    if (!(error instanceof CursorDecodeError)) throw error
    throw new HostError(400, 'invalid_turns_cursor', 'The history changed. Read it again from the start.')
  }
}
