import type { FileCheckpoint } from '../../../contracts/records/threads/fileCheckpoint.ts'
import type {
  BackgroundTask,
  ContextUsage,
  RuntimeItemType,
  RuntimePayload,
  RuntimeStream,
} from '../../../contracts/records/threads/runtimeEvent.ts'

/** How a very long stream was cut. All lengths count UTF-16 code units. */
export type StreamRetention = {
  /** How much is kept at the start when the stream is first cut. */
  headLimit: number
  headChars: number
  tailStart: number
  /** Characters dropped so far between head and tail. */
  elidedChars: number
  /** Counts how often the whole text was replaced. */
  replacementRevision?: number
}

/** One entry of a thread's timeline: what the host sent, and what this client saw of it. */
export type RuntimeItem = {
  id: string
  type: RuntimeItemType
  state: 'started' | 'updated' | 'completed'
  payload: RuntimePayload
  streams: Partial<Record<RuntimeStream | (string & {}), string>>
  streamRetention?: Record<string, StreamRetention>
  /** Set on the inner items of a sub-agent or workflow. */
  parentItemId?: string
  /** Set on items that a live event made, never on those read from history. */
  observedLive?: true
  /** The host sent a summary only; the details are fetched when somebody looks. */
  detailsDeferred?: true
  /** Client clock, only on calls that run a sub-agent. */
  startedAt?: number
  completedAt?: number
}

/** Something the agent waits for: an approval, an answer, a plan to be accepted. */
export type RuntimeRequest = {
  requestId: string
  threadId: string
  requestType: string
  payload: RuntimePayload
  receivedAt: string
}

/** Times in milliseconds since the epoch. The turn's duration is shown after the anchor item. */
export type CompletedTurn = {
  startedAt: number
  endedAt: number
  anchorItemId: string | null
  /** For how long it waited for the user. */
  waitedMs?: number | undefined
  /** By the user. */
  wasStopped?: true | undefined
  /** This window made it out itself, by its own clock: the host's word takes its place. */
  isEstimated?: true
}

/** `pending` while a thread's history is being read; absent once it is there or was never asked for. */
export type RuntimeHydrationStatus = 'pending' | 'failed'

/**
 * The runtime of all open threads, each field keyed by thread id. Every map is replaced when it changes, with
 * one exception: events write into a thread's item record in place, so never compare that record by identity.
 */
export type ThreadRuntimeState = {
  runtimeItemIdsByThread: Record<string, string[]>
  runtimeItemsByIdByThread: Record<string, Record<string, RuntimeItem>>
  runtimeRequestsByThread: Record<string, RuntimeRequest[]>
  runtimeContextByThread: Record<string, ContextUsage>
  runtimeBackgroundTasksByThread: Record<string, BackgroundTask[]>
  /** Rises whenever items are added, completed, moved or removed; not for streamed text. Absent is 0. */
  runtimeStructuralVersionByThread: Record<string, number>
  runtimeCompletedTurnsByThread: Record<string, CompletedTurn[]>
  /** Absent while it isn't known whether a turn is open. */
  runtimeOpenTurnByThread: Record<string, boolean>
  fileCheckpointsByThread: Record<string, Record<string, FileCheckpoint>>
  fileCheckpointTurnsByThread: Record<string, Record<string, FileCheckpoint>>
  runtimeHydrationStatus: Record<string, RuntimeHydrationStatus>
}
