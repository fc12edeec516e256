import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type * as z from 'zod'
import type { BoundedShellSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { RemoteForgeActivityNoticeSchema } from '../../contracts/records/hosts/hostEvent.ts'
import type { HostSocketClientMessage, HostSocketFrame } from '../../contracts/wire/frames.ts'
import type { RemoteServer } from '../servers/types.ts'

/*
 * What the connection to a host hands on to folders above, and the reader of its lists that a window may lack. Start-up
 * fills these; a missing one means that nobody here has a use for it.
 */

export interface ConnectPorts {
  terminalFeed: RemoteTerminalFeed | null
  /** Without it the lists of every host are read whole. */
  catalogSync: CatalogSync | null
  /** Something happened on a project's forge, by this window's id of the project: what is shown of it is old. */
  noteForgeActivity: (notice: z.infer<typeof RemoteForgeActivityNoticeSchema>) => void
  /** Where an environment is reached through its parent host; nothing while that is not connected. */
  environmentEndpoint: (server: RemoteServer) => string | undefined
}

/** Terminals of paired hosts. `connectionKey` says whose. */
export interface RemoteTerminalFeed {
  /** Over the host's socket while that is open; null when it is lost. */
  setSender: (
    connectionKey: string,
    send: ((message: HostSocketClientMessage) => boolean) | null,
    options?: { cursorSyncVersion?: 1 | 2 },
  ) => void
  /** False when the frame is not about terminals. */
  handleMessage: (connectionKey: string, frame: HostSocketFrame) => boolean
  /** The terminal began anew. Its id is that of a thread or of a shell on the host. */
  noteReset: (connectionKey: string, terminalId: string) => void
  noteExited: (connectionKey: string, terminalId: string, exitCode: number | null) => void
}

/** Reads a host's lists in pages and keeps them up to date by notices. */
export interface CatalogSync {
  /** Take one before reading a snapshot: rows that are removed meanwhile must not come back with it. */
  catalogRemovalMark: () => number
  applyCatalogSnapshot: (connectionKey: string, page: BoundedShellSnapshot, removalMark: number) => void
  /** A new attempt begins: what runs for the last one ends. */
  resetCatalogSyncPasses: (connectionKey: string) => void
  restartCatalogSync: (connectionKey: string) => void
  /** The host can't serve its lists in pages. */
  retireCatalogSync: (connectionKey: string) => void
  noteRemoteCatalogChange: (connectionKey: string, eventType: string) => void
}

export const ports: ConnectPorts = {
  terminalFeed: notBuiltPort('terminals', null),
  catalogSync: null,
  noteForgeActivity: notBuiltPort('pull requests', () => undefined),
  environmentEndpoint: notBuiltPort('managed environments', () => undefined),
}

export function fillConnectPorts(filled: Partial<ConnectPorts>): void {
  Object.assign(ports, filled)
}
