import { notBuiltPort } from '../contracts/notBuilt.ts'
import type { SideChatEntry } from '../contracts/shell/sideChat.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { RemoteHostClient } from '../runtime/client/remoteHostClient.ts'

/*
 * What this folder needs of folders above it. Start-up fills these with `fillFramePorts`; each is read when it is
 * needed, so the order does not matter.
 */

export interface SideChats {
  /** By the id of the thread they are about. */
  entries: Readonly<Record<string, SideChatEntry | undefined>>
  /** The one shown in the side panel. */
  entry: SideChatEntry | null
  /** Those in windows of their own. */
  detachedIds: ReadonlySet<string>
}

export interface FramePorts {
  readSideChats: () => SideChats
  /** Runs work with the client of the host that owns a thread; none where this window's own host owns it. */
  hostOfThread: (thread: Thread) => ThreadHost | undefined
}

export interface ThreadHost {
  withClient: <Result>(work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>
}

export const ports: FramePorts = {
  readSideChats: notBuiltPort('side chats', () => ({ entries: {}, entry: null, detachedIds: new Set() })),
  hostOfThread: () => undefined,
}

export function fillFramePorts(filled: Partial<FramePorts>): void {
  Object.assign(ports, filled)
}
