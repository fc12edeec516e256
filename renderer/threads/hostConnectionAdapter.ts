import type { ProjectCommand } from '../contracts/records/projects/projectCommand.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import type { PromptSegment } from '../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../contracts/records/threads/threadCommand.ts'
import type { RemoteHostClient } from '../runtime/client/remoteHostClient.ts'
import type { CommandOptions } from '../runtime/client/threads.ts'

/**
 * A connection to the host that owns a thread or project, which uses the host's own ids. It becomes invalid
 * when the connection is lost, so get a new adapter for each user action.
 */
export interface HostConnectionAdapter {
  readonly kind: 'managed' | 'paired'
  readonly connectionKey?: string | undefined
  /** The host's own id of the thread or project that the adapter was created for. */
  readonly hostId: string
  /** Changes with every new connection. Use it as a key for what is requested once per connection. */
  readonly sessionKey: string
  /** Whether the host groups threads under the same workspaces as this client. */
  readonly sharesClientWorkspaces: boolean
  /** False once the connection was lost or reset. Check it after every `await`, before applying a result. */
  isCurrent: () => boolean
  withClient: <Result>(work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>
  sendThreadCommand: (command: ThreadCommand, options?: CommandOptions) => Promise<unknown>
  runProjectCommand: (command: ProjectCommand, options?: CommandOptions) => Promise<unknown>
  supportsBulkThreadRemoval: () => boolean | Promise<boolean>
  /**
   * Keeps the thread in the store even if the host's lists don't contain it. Returns a function that ends
   * this.
   */
  pinThread: (threadId: string) => () => void
  /**
   * Removes threads from the store whose deletion the host has confirmed, without waiting for its next list.
   */
  removeConfirmedThreads: (localThreadIds: readonly string[]) => void
  hostThreadId: (localThreadId: string) => string | undefined
  hostProjectId: (localProjectId: string) => string | undefined
  projectThreadRow: (hostThreadId: string) => ThreadRowIdentity
  toHostSegments: (segments: PromptSegment[]) => PromptSegment[]
  /** Schedules a reload of the host's lists of threads and projects. */
  refreshCatalog: () => void
  /** Adds a thread of the host to the store, and returns it as it is stored there. */
  adoptThreadRow: (hostRow: Thread) => Thread
}

export type ThreadRowIdentity = { threadId: string; remoteServerId?: string; remoteId?: string }

/** The fields of a thread or project that identify the host that owns it. */
export type OwnedRecord = { id: string; remoteServerId?: string | undefined; remoteId?: string | undefined }

export type CatalogRowKind = 'thread' | 'project'
export type CatalogRow<Kind extends CatalogRowKind> = Kind extends 'thread' ? Thread : Project

/** A change to a thread or project that is shown at once, although the host may still refuse it. */
export interface CatalogEdit<Kind extends CatalogRowKind> {
  kind: Kind
  /** The thread or project before this change. */
  row: CatalogRow<Kind>
  patch: Partial<CatalogRow<Kind>>
  /**
   * Fields that the host sets itself. They are ignored when the host's answer is compared with the expected
   * result.
   */
  serverGeneratedFields?: readonly (keyof CatalogRow<Kind> & string)[]
  /** A queued write is replaced by a newer one with the same key. */
  coalesceKey?: string
  /** Changes the store. A no-op if the caller has already done so. */
  apply: () => void
  write: () => Promise<unknown>
  /** Undoes the edit. Receives the thread or project as it would be without this edit. */
  restore: (row: CatalogRow<Kind>) => void
}
