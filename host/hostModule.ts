import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import type { HostSocketClientMessage, HostSocketFrame } from '../renderer/contracts/wire/frames.ts'
import type { Scope } from '../renderer/contracts/wire/scopes.ts'
import type { HostContext } from './hostContext.ts'
import type { Procedure } from './http/procedure.ts'
import type { Route } from './http/route.ts'
import type { Session } from './http/session.ts'

/**
 * A feature of the host, such as Git or terminals. `modules.ts` lists all modules. At the start, the host
 * collects their routes and procedures, and checks that they match what clients expect.
 */
export type HostModule = {
  /** Handles paths that no route can answer, such as those of another host. */
  passThrough?: PassThrough
  routes?: readonly Route[]
  procedures?: readonly Procedure[]
  socketMessages?: readonly SocketMessage[]
  /**
   * Tells clients what this host supports, before they pair. Omit features that aren't available, so that
   * clients don't request them.
   */
  capabilities?: Record<string, { versions: number[]; [detail: string]: unknown }>
  /** Returns fields that this module adds to the list of projects and threads that clients read. */
  snapshot?: () => Record<string, unknown>
  socketClosed?: (socket: HostSocket) => void
  /**
   * Called when a client opens a WebSocket while it has no other open one. `isAwake` checks whether any of
   * the client's pages is still active.
   */
  sessionConnected?: (sessionId: string, isAwake: () => Promise<boolean>) => void
  /** Called when the last socket of a session closes. Release what was kept for its windows. */
  sessionDisconnected?: (sessionId: string) => void
  close?: () => void | Promise<void>
}

/** Handles requests before any route is matched. Must authenticate them itself. */
export type PassThrough = {
  claims(path: string): boolean
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>
  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): Promise<void>
}

export type CreateHostModule = (host: HostContext) => HostModule

/** The socket of a connected window. */
export type HostSocket = {
  readonly session: Session
  /** The number of bytes that haven't been sent over the network yet. */
  readonly waitingBytes: number
  /** Sends a message to this window only. Unlike events, it isn't sent again after a reconnect. */
  send(frame: HostSocketFrame): void
}

type ClientMessageType = HostSocketClientMessage['type']

/** The handler for one type of message from clients on the event socket. */
export type SocketMessage = {
  [Type in ClientMessageType]: {
    type: Type
    scope: Scope
    handle(socket: HostSocket, message: Extract<HostSocketClientMessage, { type: Type }>): void
  }
}[ClientMessageType]
