/*
 * Reads a host's lists of projects and threads in two ways. The plain snapshot follows the host's
 * cursors itself and joins the pages into one result. The bounded reads return one answer for each
 * call: they check what the caller passes, build the request, and leave the exchange with the host
 * to the shared helpers for bounded reads. The class adds no state of its own, so a walk through
 * bounded pages lives only in the cursor and options that the caller passes on.
 */
import {
  BoundedProjectListPageSchema,
  BoundedShellSnapshotSchema,
  BoundedThreadListPageSchema,
  CatalogMembershipRequestSchema,
  CatalogMembershipSchema,
  HostSnapshotSchema,
  ThreadListPageSchema,
  type BoundedProjectListPage,
  type BoundedShellSnapshot,
  type BoundedThreadListPage,
  type CatalogMembership,
  type CatalogMembershipRequest,
  type HostSnapshot,
  type ThreadListPage,
} from '../../contracts/records/hosts/catalogPages.ts'
import {
  CursorDecodeError,
  decodeInventoryCursor,
  decodeProjectListCursor,
  decodeThreadListCursor,
  type ThreadListOrder,
} from '../../contracts/wire/cursors.ts'
import { BOUNDED_READS } from '../../contracts/wire/names.ts'
import { LIST_PAGE_LIMIT, pageLimit } from '../../contracts/wire/readLimits.ts'
import { withQuery } from './apiPath.ts'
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
import { checkProjectInventoryFrontier, checkThreadInventoryFrontier } from './inventoryFrontier.ts'
import { HostSession } from './tokens.ts'

/**
 * `page` returns projects or threads in display order. `inventory` returns all of them, except for those that
 * are created after its first page was read.
 */
export type ListMode = 'page' | 'inventory'

export type ShellSnapshotOptions = ByteLimits & {
  order?: ThreadListOrder
  threadLimit?: number
  projectLimit?: number
  summaries?: boolean
  signal?: AbortSignal
}

export type ThreadListOptions = ByteLimits & {
  mode?: ListMode
  order?: ThreadListOrder
  limit?: number
  summaries?: boolean
  /** Where an earlier page ended. Also pass that page itself, as `after`. */
  cursor?: string
  /**
   * Shows that the host has already agreed to limit its answers. If a later answer lacks that
   * agreement, it's an error instead of a legacy result.
   */
  after?: BoundedReadProof
  signal?: AbortSignal
}

export type ProjectListOptions = ByteLimits & {
  mode?: ListMode
  projectLimit?: number
  cursor?: string
  signal?: AbortSignal
}

/** Reads a host's projects and threads, either as a whole or in pages of limited size. */
export class HostCatalog extends HostSession {
  /**
   * Reads all projects and threads, page by page if necessary. With `isFirstPageEnough`, only the first page
   * of the threads is read. For hosts that can limit the size of their answers, there is also
   * `boundedShellSnapshot`.
   */
  async snapshot({
    threadListPageLimit: limit,
    isFirstPageEnough,
  }: { threadListPageLimit?: number; isFirstPageEnough?: boolean } = {}): Promise<HostSnapshot> {
    const snapshot = await this.ask({
      path: withQuery('/api/snapshot', { threadLimit: limit }),
      record: HostSnapshotSchema,
      label: 'snapshot',
    })
    // With isFirstPageEnough, the cursor stays in the result, so that the caller can tell that
    // threads are missing.
    if (!snapshot.threadsNextCursor || isFirstPageEnough) return snapshot

    const threads = [...snapshot.threads]
    const runtimeSummariesByThread = { ...snapshot.runtimeSummariesByThread }
    // Stays undefined if neither the snapshot nor a page has git summaries. The key is then not
    // added to the result.
    let { gitSummariesByThread } = snapshot
    let cursor: string | null | undefined = snapshot.threadsNextCursor
    const seen = new Set<string>()
    while (cursor) {
      // Without this check, a host that repeats its cursors could keep the loop running for ever.
      // With the cursors a, b, a, it fails after the snapshot and two pages.
      if (seen.has(cursor)) {
        throw new RemoteRequestError(
          'The server repeated a thread-list cursor; the thread list may be incomplete.',
          502,
          'thread_list_cursor_loop',
        )
      }
      seen.add(cursor)
      const page: ThreadListPage = await this.ask({
        path: withQuery('/api/threads', { limit, cursor }),
        record: ThreadListPageSchema,
        label: 'thread list page',
      })
      threads.push(...page.threads)
      // A later page wins: if t1 is older in the snapshot and newer on a page, newer remains. A
      // page without summaries changes nothing.
      Object.assign(runtimeSummariesByThread, page.runtimeSummariesByThread)
      if (page.gitSummariesByThread) {
        gitSummariesByThread = { ...gitSummariesByThread, ...page.gitSummariesByThread }
      }
      cursor = page.nextCursor
    }
    // The other fields, such as snapshotSeq, are those of the first answer, although the later
    // pages were read after it. The null cursor marks the list as complete.
    return {
      ...snapshot,
      threads,
      runtimeSummariesByThread,
      ...(gitSummariesByThread && { gitSummariesByThread }),
      threadsNextCursor: null,
    }
  }

  /** Reads the first page of projects and threads in a single answer of limited size. */
  boundedShellSnapshot({
    order = 'manual',
    threadLimit,
    projectLimit,
    summaries = false,
    maxBytes,
    maxDecodeBytes,
    signal,
  }: ShellSnapshotOptions = {}): Promise<BoundedReadResult<BoundedShellSnapshot>> {
    return negotiateBounded(this, {
      path: withQuery('/api/snapshot', {
        reads: BOUNDED_READS,
        order,
        threadLimit: pageLimit(threadLimit, LIST_PAGE_LIMIT),
        projectLimit: pageLimit(projectLimit, LIST_PAGE_LIMIT),
        summaries,
        maxBytes,
        maxDecodeBytes,
      }),
      record: BoundedShellSnapshotSchema,
      what: 'shell snapshot',
      signal,
    })
  }

  /**
   * Reads one page of threads. The first call needs no cursor. To continue, pass the nextCursor of
   * the last page, that page as proof, and the same mode and order. A walk in another order than
   * manual must name it in each call, since manual is the default. An inventory ignores order and
   * summaries.
   */
  async boundedThreadListPage({
    mode = 'page',
    order = 'manual',
    limit,
    summaries = false,
    cursor,
    after,
    maxBytes,
    maxDecodeBytes,
    signal,
  }: ThreadListOptions = {}): Promise<BoundedReadResult<BoundedThreadListPage>> {
    if (cursor !== undefined) {
      if (!after) {
        throw new Error(
          'A bounded thread-list cursor is a continuation: pass the bounded page it came from as `after`.',
        )
      }
      // A page cursor contains its order, so one of an updated list is refused for a manual one.
      // For an inventory there is no order to compare: the cursor only has to decode as one of
      // that kind.
      refuseForeignCursor('thread', () =>
        mode === 'inventory'
          ? Boolean(decodeInventoryCursor('thread', cursor))
          : decodeThreadListCursor(cursor).order === order,
      )
    }
    const read = {
      path: withQuery('/api/threads', {
        reads: BOUNDED_READS,
        mode,
        ...(mode === 'page' && { order, summaries }),
        limit: pageLimit(limit, LIST_PAGE_LIMIT),
        cursor,
        maxBytes,
        maxDecodeBytes,
      }),
      record: BoundedThreadListPageSchema,
      what: 'thread list page',
      signal,
    }
    const result = await continueBounded(this, read, after)
    // Refuses a page whose cursor contradicts its frontier, such as a cursor with 9 on a page that
    // states 5. Later pages and legacy answers skip this check.
    if (result.negotiation === 'bounded' && mode === 'inventory' && cursor === undefined) {
      checkThreadInventoryFrontier(result.page)
    }
    return result
  }

  /**
   * Reads one page of projects. Unlike the thread list, it returns the page itself and has no
   * legacy result: if the host lacks the route, it throws route_unavailable. In page mode the
   * order is always manual, so a cursor has no order to compare and needs no proof beside it.
   */
  async boundedProjectListPage({
    mode = 'page',
    projectLimit,
    cursor,
    maxBytes,
    maxDecodeBytes,
    signal,
  }: ProjectListOptions = {}): Promise<BoundedProjectListPage> {
    if (cursor !== undefined) {
      refuseForeignCursor('project', () =>
        Boolean(
          mode === 'inventory' ? decodeInventoryCursor('project', cursor) : decodeProjectListCursor(cursor),
        ),
      )
    }
    const page = await readBounded(this, {
      path: withQuery('/api/projects', {
        reads: BOUNDED_READS,
        mode,
        ...(mode === 'page' && { order: 'manual' }),
        projectLimit: pageLimit(projectLimit, LIST_PAGE_LIMIT),
        cursor,
        maxBytes,
        maxDecodeBytes,
      }),
      record: BoundedProjectListPageSchema,
      what: 'project list page',
      declaredOnly: true,
      signal,
    })
    if (mode === 'inventory' && cursor === undefined) checkProjectInventoryFrontier(page)
    return page
  }

  /**
   * Returns which of the given projects or threads still exist on the host. Missing ones may be deleted
   * locally.
   */
  async boundedCatalogMembership(
    request: CatalogMembershipRequest,
    options: { signal?: AbortSignal } = {},
  ): Promise<CatalogMembership> {
    refuseInvalidMembershipRequest(request)
    const membership = await readBounded(this, {
      path: '/api/catalog/membership',
      body: request,
      record: CatalogMembershipSchema,
      what: 'catalog membership',
      declaredOnly: true,
      ...options,
    })
    // What is missing here may be deleted locally, so ids from another question must not pass. If
    // t1 and t2 were asked about, t1 alone means that t2 is gone, while t1 and t9 are refused. Two
    // empty lists are valid: nothing that was asked about exists any more.
    const answersRequest =
      membership.existingThreadIds.every((id) => request.threadIds.includes(id)) &&
      membership.existingProjectIds.every((id) => request.projectIds.includes(id))
    if (answersRequest) return membership
    throw new BoundedReadError(
      'bounded_response_invalid',
      'The host answered a catalog membership request with ids that were not asked about.',
    )
  }
}

function refuseInvalidMembershipRequest(request: CatalogMembershipRequest): void {
  if (!CatalogMembershipRequestSchema.safeParse(request).success) {
    throw new BoundedReadError(
      'invalid_request',
      'A catalog membership request accepts at most 200 threadIds and 200 projectIds.',
    )
  }
  for (const list of ['threadIds', 'projectIds'] as const) {
    // A set drops duplicates: t1 given twice has a size of 1 and a length of 2.
    if (new Set(request[list]).size < request[list].length) {
      throw new BoundedReadError('invalid_request', `${list} must be unique.`)
    }
  }
}

/**
 * Throws if the cursor was returned for another kind of list. In this one, it would continue at the wrong
 * position.
 */
function refuseForeignCursor(kind: 'thread' | 'project', belongs: () => boolean): void {
  // A cursor is foreign if the callback returns false or if decoding fails. Both end at the last
  // statement. Any other error is passed on, so that it isn't mistaken for a foreign cursor.
  try {
    if (belongs()) return
  } catch (error) {
    if (!(error instanceof CursorDecodeError)) throw error
  }
  throw new Error(`This bounded ${kind}-list cursor belongs to another mode or order: start a new walk.`)
}
