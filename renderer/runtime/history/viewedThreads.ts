import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { PerHost } from '../connections/connectedHost.ts'
import { remoteThreadId } from '../values/remoteIds.ts'

/**
 * The part of a thread's host connection that is needed to load its history page by page. The host adapters
 * of threads implement it.
 */
export interface HistorySession {
  authority?: string
  /** Undefined for the window's own back end, whose thread ids are used unchanged. */
  connectionKey?: string
  /** The thread's id on its host. */
  hostId: string
  withClient<Result>(work: (client: RemoteHostClient) => Promise<Result>): Promise<Result>
}

/** A thread whose newest page was read from a host that can limit the size of history pages. */
export interface ViewedThread {
  readonly viewThreadId: string
  readonly session: HistorySession
  /**
   * The first page, which showed that the host can limit the size of pages. Requests for older pages include
   * it as `after`.
   */
  readonly proof: { reads?: unknown }
  readonly compactDetails: boolean
}

/** Where the next older page of finished turns starts; null when there is none. */
export interface RemoteTurnsPage {
  readonly session: HistorySession
  readonly cursor: string | null
}

const viewed = new Map<string, ViewedThread>()
const turnPages = new Map<string, RemoteTurnsPage>()
/**
 * The ids of each paired host's threads in `viewed`. They are removed together with the host: once it is
 * paired again, their stored cursors for older pages are invalid.
 */
const viewedOfHost = new PerHost<Set<string>>((threadIds) => threadIds.forEach(forgetViewedThread))

/**
 * Remembers a thread, so that its older pages can be loaded. Call after reading its newest page from a host
 * that can limit the size of pages.
 */
export function rememberViewedThread(thread: ViewedThread, completedTurnsCursor: string | null): void {
  viewed.set(thread.viewThreadId, thread)
  turnPages.set(thread.viewThreadId, { session: thread.session, cursor: completedTurnsCursor })
  const { connectionKey } = thread.session
  if (connectionKey) viewedOfHost.getOrMake(connectionKey, () => new Set()).add(thread.viewThreadId)
}

export function forgetViewedThread(viewThreadId: string): void {
  viewed.delete(viewThreadId)
  turnPages.delete(viewThreadId)
}

/**
 * Forgets what `rememberViewedThread` stored about the threads of a host. Call when the host restarts into
 * another version.
 */
export function forgetViewedThreadsOfHost(connectionKey: string): void {
  viewedOfHost.end(connectionKey)
}

export function viewedThread(viewThreadId: string): ViewedThread | undefined {
  return viewed.get(viewThreadId)
}

/**
 * Finds a thread whose newest page was read, by its id on the host. Without a connection key, the host is the
 * window's own back end, whose thread ids are used unchanged.
 */
export function viewedThreadOnHost(
  connectionKey: string | undefined,
  hostThreadId: string,
): ViewedThread | undefined {
  return viewed.get(connectionKey === undefined ? hostThreadId : remoteThreadId(connectionKey, hostThreadId))
}

/** Paging state of a thread's finished turns. */
export const RemoteTurnsPaging = {
  read: (threadId: string): RemoteTurnsPage | undefined => turnPages.get(threadId),

  /**
   * Stores where the page after the given one starts. Returns false if the thread was reloaded while that
   * page was being read, because the page is then stale.
   */
  advance(threadId: string, page: RemoteTurnsPage, cursor: string | null): boolean {
    if (turnPages.get(threadId) !== page) return false
    turnPages.set(threadId, { ...page, cursor })
    return true
  },

  forget: (threadId: string): void => void turnPages.delete(threadId),
}
