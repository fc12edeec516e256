import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { PerHost } from '../connections/connectedHost.ts'
import { remoteThreadId } from '../values/remoteIds.ts'

/** What paging needs of a thread's host connection; the host adapters of threads have all of it. */
export interface HistorySession {
  authority?: string
  /** None for the window's own back end, whose threads keep their ids. */
  connectionKey?: string
  /** The thread's id on that host. */
  hostId: string
  withClient<Result>(work: (client: RemoteHostClient) => Promise<Result>): Promise<Result>
}

/** A thread whose newest history page came with the host's promise to page on from there. */
export interface ViewedThread {
  readonly viewThreadId: string
  readonly session: HistorySession
  /** The first page's promise, sent along with every further request. */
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
/** A host that is paired anew does not know the pages that it promised before. */
const viewedOfHost = new PerHost<Set<string>>((threadIds) => threadIds.forEach(forgetViewedThread))

/** After a page was read that the host serves in bounded pieces. */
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

/** When the host restarts into another version. */
export function forgetViewedThreadsOfHost(connectionKey: string): void {
  viewedOfHost.end(connectionKey)
}

export function viewedThread(viewThreadId: string): ViewedThread | undefined {
  return viewed.get(viewThreadId)
}

/** Without a key: on the window's own back end, whose threads keep their ids. */
export function viewedThreadOnHost(
  connectionKey: string | undefined,
  hostThreadId: string,
): ViewedThread | undefined {
  return viewed.get(connectionKey === undefined ? hostThreadId : remoteThreadId(connectionKey, hostThreadId))
}

/** The paging record of a thread's finished turns. */
export const RemoteTurnsPaging = {
  read: (threadId: string): RemoteTurnsPage | undefined => turnPages.get(threadId),

  /** False when the thread was read anew meanwhile: the page just read belongs to the old one. */
  advance(threadId: string, page: RemoteTurnsPage, cursor: string | null): boolean {
    if (turnPages.get(threadId) !== page) return false
    turnPages.set(threadId, { ...page, cursor })
    return true
  },

  forget: (threadId: string): void => void turnPages.delete(threadId),
}
