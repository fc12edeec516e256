import type { HostRuntimeItem } from '../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../contracts/records/threads/threadSnapshot.ts'
import type { CatalogKind } from '../runtime/catalogSync/owners.ts'
import type { EventSequenceTracker } from '../runtime/connections/eventSequenceTracker.ts'
import type { HostConnectionAdapter, OwnedRecord } from './hostConnectionAdapter.ts'
import type { SequenceArbitration } from './events/RuntimeEventQueue.ts'

/*
 * What threads need of the folders above them, which they must not import. Start-up and the remote hosts fill these
 * with `fillThreadPorts`. Each is read when it is needed, so the order does not matter.
 */

export interface ThreadPorts {
  /** The host that owns a thread or project. Rows without one belong to this window. */
  owningHostAdapter: (record: OwnedRecord) => HostConnectionAdapter | undefined
  /** Reads a thread's history from the host that owns it. None: the host functions of this window are asked. */
  loadThreadHistoryFromHost: LoadThreadHistoryFromHost | null
  historyResumeProvider: HistoryResumeProvider | null
  /** Runs along with each read of older items; `loadOlderRemoteTurns` where threads come from paired hosts. */
  loadOlderTurns: (threadId: string) => Promise<unknown>
  /** None for threads that no numbered event stream serves. */
  hostSessionOf: (thread: Thread) => ThreadHostSession | undefined
  browserThreadSnapshots: BrowserThreadSnapshotCache | null
  /** Paints a host's list again in the host's own order. */
  requestCatalogOrderRefresh: (connectionKey: string, kind: CatalogKind) => void
  /** Filled by the main window alone, so that the user is told once. */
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
  /** The newest page, when somebody has read it already. */
  page?: ThreadSnapshot
  /** Asked right before anything is installed; false leaves the thread as it is. */
  beforeInstall?: () => boolean
}

/** Reads the newest page and hands it to `installThreadSnapshot`, with the thread's events held back meanwhile. */
export type LoadThreadHistoryFromHost = (
  threadId: string,
  options: HistoryLoadOptions,
) => Promise<HistoryLoadOutcome>

export type HistoryLoadOutcome =
  | { kind: 'installed'; authoritative: boolean; declinedForNewerLiveTail: boolean }
  /** The host has no such thread. */
  | { kind: 'absent'; error?: unknown }
  /** The connection changed on the way. */
  | { kind: 'stale' }
  | { kind: 'offline'; error?: unknown }
  | { kind: 'failed'; error: unknown }

/** Brings a loaded thread up to date with the changes alone, where its host can tell them. */
export interface HistoryResumeProvider {
  /** Nothing when it can't be done now: the history is then read anew. */
  resume: (
    thread: { id: string },
    context: {
      arbitration: SequenceArbitration
      isCurrent: () => boolean
      lastSeenEventSeq: () => number | undefined
    },
  ) => Promise<HistoryResumeAnswer | undefined> | undefined
  /** Whose scans hold for the thread's history (see the client runtime's history scans). */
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

/** Lets a reloaded page show its threads before their hosts answer. */
export interface BrowserThreadSnapshotCache {
  read: (threadId: string) => Promise<ThreadSnapshot | undefined>
  store: (snapshot: ThreadSnapshot) => Promise<unknown>
  /** Adds an older page to the stored snapshot, if it goes on where that one ends. */
  storeOlderPage: (threadId: string, page: OlderHistoryPage, isCurrent: () => boolean) => Promise<unknown>
}

export type OlderHistoryPage = {
  items: HostRuntimeItem[]
  nextCursor: number | null
  beforePosition: number
  /** The oldest item loaded before, when this very page has it. */
  boundaryItemId?: string
}

/** Read a found message and what stands around it, from the host that owned the thread when they were made. */
export type ConversationSearchMatchReaders = {
  readLocatedItem: (signal?: AbortSignal) => Promise<{ item: HostRuntimeItem; position?: number }>
  readWindow: (beforePosition: number, signal?: AbortSignal) => Promise<HostRuntimeItem[] | undefined>
}
