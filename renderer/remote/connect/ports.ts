import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type * as z from 'zod'
import type { RemoteForgeActivityNoticeSchema } from '../../contracts/records/hosts/hostEvent.ts'
import type { HostSocketClientMessage, HostSocketFrame } from '../../contracts/wire/frames.ts'
import type { RemoteServer } from '../servers/types.ts'

/*
 * What the connection to a host hands on to folders above. Start-up fills these;
 * a missing one means that nobody here has a use for it.
 */

export interface ConnectPorts {
  terminalFeed: RemoteTerminalFeed | null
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

export const ports: ConnectPorts = {
  terminalFeed: notBuiltPort('terminals', null),
  noteForgeActivity: notBuiltPort('pull requests', () => undefined),
  environmentEndpoint: notBuiltPort('managed environments', () => undefined),
}

export function fillConnectPorts(filled: Partial<ConnectPorts>): void {
  Object.assign(ports, filled)
}
