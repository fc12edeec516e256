import type { HostRuntimeItem } from '../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../contracts/records/threads/threadSnapshot.ts'
import type { CatalogKind } from '../runtime/catalogSync/owners.ts'
import type { EventSequenceTracker } from '../runtime/connections/eventSequenceTracker.ts'
import type { HostConnectionAdapter, OwnedRecord } from './hostConnectionAdapter.ts'
import type { SequenceArbitration } from './events/RuntimeEventQueue.ts'

/*
 * Functions that code in this folder needs, but can't import without creating a cycle. `remote/` sets most of
 * them with `fillThreadPorts`. They are read on each use, so the order of initialization doesn't matter.
 */

export interface ThreadPorts {
  /**
   * Returns a connection to the host that owns a thread or project. Undefined if only this window has the
   * thread or project.
   */
  owningHostAdapter: (record: OwnedRecord) => HostConnectionAdapter | undefined
  /**
   * Reads a thread's history from the host that owns it. If null, this window's own host
   * functions are called instead.
   */
  loadThreadHistoryFromHost: LoadThreadHistoryFromHost | null
  historyResumeProvider: HistoryResumeProvider | null
  /** Loads when older turns of a thread began and ended. Called with each read of older items. */
  loadOlderTurns: (threadId: string) => Promise<unknown>
  /**
   * Returns the host session that keeps track of the numbers of a thread's events. Undefined if the thread's
   * events aren't numbered.
   */
  hostSessionOf: (thread: Thread) => ThreadHostSession | undefined
  browserThreadSnapshots: BrowserThreadSnapshotCache | null
  /** Restores the host's own order in its list of threads or projects. */
  requestCatalogOrderRefresh: (connectionKey: string, kind: CatalogKind) => void
  /** Set only in the main window, so that the user is notified once. */
  showRemoteUserNotification: (notice: Record<string, unknown>) => void
}

export const ports: ThreadPorts = {
  owningHostAdapter: () => undefined,
  loadThreadHistoryFromHost: null,
  historyResumeProvider: null,
  loadOlderTurns: async () => undefined,
  hostSessionOf: () => undefined,
  browserThreadSnapshots: null,
  requestCatalogOrderRefresh: () => undefined,
  showRemoteUserNotification: () => undefined,
}

export function fillThreadPorts(filled: Partial<ThreadPorts>): void {
  Object.assign(ports, filled)
}

export type HistoryLoadOptions = {
  signal: AbortSignal
  /** The newest page of the thread's history, if it was already read. */
  page?: ThreadSnapshot
  /** Called right before the history is installed. Returning false leaves the thread unchanged. */
  beforeInstall?: () => boolean
}

/**
 * Reads the newest page and passes it to `installThreadSnapshot`. The thread's events are held
 * back meanwhile.
 */
export type LoadThreadHistoryFromHost = (
  threadId: string,
  options: HistoryLoadOptions,
) => Promise<HistoryLoadOutcome>

export type HistoryLoadOutcome =
  | { kind: 'installed'; authoritative: boolean; declinedForNewerLiveTail: boolean }
  /** The host has no such thread. */
  | { kind: 'absent'; error?: unknown }
  /** The result can't be used any more, for example because the connection was replaced. */
  | { kind: 'stale' }
  | { kind: 'offline'; error?: unknown }
  | { kind: 'failed'; error: unknown }

/** Updates a loaded thread with only the changes since its last read, if its host supports that. */
export interface HistoryResumeProvider {
  /**
   * Returns undefined if the thread can't be updated with only its changes now. The newest part of its
   * history is then read again.
   */
  resume: (
    thread: { id: string },
    context: {
      arbitration: SequenceArbitration
      isCurrent: () => boolean
      lastSeenEventSeq: () => number | undefined
    },
  ) => Promise<HistoryResumeAnswer | undefined> | undefined
  /**
   * Identifies the host's session. A history that was read in another session can't be updated with only its
   * changes.
   */
  resumeAuthority: (threadId: string) => string | undefined
}

export type HistoryResumeAnswer =
  | { kind: 'stale' }
  | { kind: 'snapshot'; page: ThreadSnapshot }
  | { kind: 'applied'; applied: boolean; snapshotSeq: number }

export type ThreadHostSession = {
  /** The thread's id on its host. */
  hostId: string
  session: EventSequenceTracker
}

/** Stored snapshots, so that a reloaded page can show its threads before their hosts answer. */
export interface BrowserThreadSnapshotCache {
  read: (threadId: string) => Promise<ThreadSnapshot | undefined>
  store: (snapshot: ThreadSnapshot) => Promise<unknown>
  /** Adds an older page to the stored snapshot, if the two are adjacent. */
  storeOlderPage: (threadId: string, page: OlderHistoryPage, isCurrent: () => boolean) => Promise<unknown>
}

export type OlderHistoryPage = {
  items: HostRuntimeItem[]
  nextCursor: number | null
  beforePosition: number
  /** Id of the oldest item that was already loaded, if this page contains it. */
  boundaryItemId?: string
}

/**
 * Functions that read a message found by search and the messages around it. They read from the host that
 * owned the thread when these functions were created.
 */
export type ConversationSearchMatchReaders = {
  readLocatedItem: (signal?: AbortSignal) => Promise<{ item: HostRuntimeItem; position?: number }>
  readWindow: (beforePosition: number, signal?: AbortSignal) => Promise<HostRuntimeItem[] | undefined>
}
