import type { ProjectCommand } from '../contracts/records/projects/projectCommand.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import type { PromptSegment } from '../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../contracts/records/threads/threadCommand.ts'
import type { RemoteHostClient } from '../runtime/client/remoteHostClient.ts'
import type { CommandOptions } from '../runtime/client/threads.ts'

/**
 * The host that owns a thread or project, as actions talk to it: in its own ids. It stands for one connection; ask for
 * a new one after each user action.
 */
export interface HostConnectionAdapter {
  readonly kind: 'managed' | 'paired'
  readonly connectionKey?: string | undefined
  /** The host's own id of the row that the adapter was asked for. */
  readonly hostId: string
  /** Changes with the connection: for what is asked once for each. */
  readonly sessionKey: string
  /** The host files threads under the same workspaces as this client. */
  readonly sharesClientWorkspaces: boolean
  /** False once the connection was replaced. Ask after every `await`, before anything is applied. */
  isCurrent: () => boolean
  withClient: <Result>(work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>
  sendThreadCommand: (command: ThreadCommand, options?: CommandOptions) => Promise<unknown>
  runProjectCommand: (command: ProjectCommand, options?: CommandOptions) => Promise<unknown>
  supportsBulkThreadRemoval: () => boolean | Promise<boolean>
  /** Keeps the row whatever the host's lists say; the answer lets go. */
  pinThread: (threadId: string) => () => void
  /** Drops rows that the host has removed, before its next list says so. */
  removeConfirmedThreads: (localThreadIds: readonly string[]) => void
  hostThreadId: (localThreadId: string) => string | undefined
  hostProjectId: (localProjectId: string) => string | undefined
  projectThreadRow: (hostThreadId: string) => ThreadRowIdentity
  toHostSegments: (segments: PromptSegment[]) => PromptSegment[]
  /** Asks for the host's lists again, soon. */
  refreshCatalog: () => void
  /** Takes a row of the host into the store, and answers it as it stands there. */
  adoptThreadRow: (hostRow: Thread) => Thread
}

export type ThreadRowIdentity = { threadId: string; remoteServerId?: string; remoteId?: string }

/** Enough of a row to tell who owns it. */
export type OwnedRecord = { id: string; remoteServerId?: string | undefined; remoteId?: string | undefined }

export type CatalogRowKind = 'thread' | 'project'
export type CatalogRow<Kind extends CatalogRowKind> = Kind extends 'thread' ? Thread : Project

/** A change that the user sees at once and that its host may refuse. */
export interface CatalogEdit<Kind extends CatalogRowKind> {
  kind: Kind
  /** As it was before the change. */
  row: CatalogRow<Kind>
  patch: Partial<CatalogRow<Kind>>
  /** Fields that the host fills in itself: a row that differs only there is the expected one. */
  serverGeneratedFields?: readonly (keyof CatalogRow<Kind> & string)[]
  /** A write that waits gives way to a newer one of the same key. */
  coalesceKey?: string
  /** Changes the store; empty when that is done. */
  apply: () => void
  write: () => Promise<unknown>
  /** Gets the row as it would be without this edit. */
  restore: (row: CatalogRow<Kind>) => void
}
