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
  /** How much of the start is kept when the stream is first cut. */
  headLimit: number
  headChars: number
  tailStart: number
  /** How many characters were removed so far from the middle of the text. */
  elidedChars: number
  /** How often the whole text was replaced, instead of extended. */
  replacementRevision?: number
}

/** One entry of a thread's timeline: what the host has sent, and what this client has observed. */
export type RuntimeItem = {
  id: string
  type: RuntimeItemType
  state: 'started' | 'updated' | 'completed'
  payload: RuntimePayload
  streams: Partial<Record<RuntimeStream | (string & {}), string>>
  streamRetention?: Record<string, StreamRetention>
  /** Set on the inner items of a sub-agent or workflow. */
  parentItemId?: string
  /** Set on items created by a live event, never on those read from history. */
  observedLive?: true
  /** Set if the host has left out long results and outputs. They are fetched when the user opens the item. */
  detailsDeferred?: true
  /**
   * When a sub-agent was started, by the client's clock, or by the host's if that was before the client loaded the
   * thread. Set only on the call that runs it.
   */
  startedAt?: number
  completedAt?: number
}

/** Something that the agent is waiting for: an approval, an answer, or the acceptance of a plan. */
export type RuntimeRequest = {
  requestId: string
  threadId: string
  requestType: string
  payload: RuntimePayload
  receivedAt: string
}

/**
 * Times are in milliseconds since the epoch. `anchorItemId` is the item below which the turn's duration is
 * shown.
 */
export type CompletedTurn = {
  startedAt: number
  endedAt: number
  anchorItemId: string | null
  /** How long the turn waited for the user. */
  waitedMs?: number | undefined
  /** Set if the user stopped the turn. */
  wasStopped?: true | undefined
  /**
   * Set if this window has determined the turn itself, by its own clock. A report from the host replaces it.
   */
  isEstimated?: true
}

/**
 * `pending` while a thread's history is being read. Absent once it is loaded, or if it was never requested.
 */
export type RuntimeHydrationStatus = 'pending' | 'failed'

/**
 * The conversations of all open threads, each field keyed by thread id. Every map is replaced when it
 * changes, with one exception: events change a thread's item record in place, so never compare that record by
 * identity.
 */
export type ThreadRuntimeState = {
  runtimeItemIdsByThread: Record<string, string[]>
  runtimeItemsByIdByThread: Record<string, Record<string, RuntimeItem>>
  runtimeRequestsByThread: Record<string, RuntimeRequest[]>
  runtimeContextByThread: Record<string, ContextUsage>
  runtimeBackgroundTasksByThread: Record<string, BackgroundTask[]>
  /**
   * Incremented whenever items are added, changed, moved or removed, but not for text that is streamed to a
   * running item. Absent means 0.
   */
  runtimeStructuralVersionByThread: Record<string, number>
  runtimeCompletedTurnsByThread: Record<string, CompletedTurn[]>
  /** Absent while it is unknown whether a turn is open. */
  runtimeOpenTurnByThread: Record<string, boolean>
  fileCheckpointsByThread: Record<string, Record<string, FileCheckpoint>>
  fileCheckpointTurnsByThread: Record<string, Record<string, FileCheckpoint>>
  runtimeHydrationStatus: Record<string, RuntimeHydrationStatus>
}
