import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import type { HostSocketClientMessage, HostSocketFrame } from '../renderer/contracts/wire/frames.ts'
import type { Scope } from '../renderer/contracts/wire/scopes.ts'
import type { HostContext } from './hostContext.ts'
import type { Procedure } from './http/procedure.ts'
import type { Route } from './http/route.ts'
import type { Session } from './http/session.ts'

/**
 * One job of the host, such as git or terminals. `modules.ts` lists them all; the host joins their tables and
 * checks them against the client's contracts before it listens.
 */
export type HostModule = {
  /** For paths whose requests are another host's to answer. */
  passThrough?: PassThrough
  routes?: readonly Route[]
  procedures?: readonly Procedure[]
  socketMessages?: readonly SocketMessage[]
  /** Named in the discovery document. Leave out what is not offered: clients then don't ask for it. */
  capabilities?: Record<string, { versions: number[]; [detail: string]: unknown }>
  /** Members that this module adds to the catalog snapshot. */
  snapshot?: () => Record<string, unknown>
  socketClosed?: (socket: HostSocket) => void
  /** The first socket of a session opened, or one came back. `isAwake` asks whether any of them still takes events. */
  sessionConnected?: (sessionId: string, isAwake: () => Promise<boolean>) => void
  /** The last socket of a session closed: drop what was counted for its windows. */
  sessionDisconnected?: (sessionId: string) => void
  close?: () => void | Promise<void>
}

/** Takes requests over before any row is looked for, and checks by itself who asks. */
export type PassThrough = {
  claims(path: string): boolean
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>
  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): Promise<void>
}

export type CreateHostModule = (host: HostContext) => HostModule

/** One connected window. */
export type HostSocket = {
  readonly session: Session
  /** Bytes handed over that the network has not taken yet. */
  readonly waitingBytes: number
  /** Sends a frame outside the event sequence. */
  send(frame: HostSocketFrame): void
}

type ClientMessageType = HostSocketClientMessage['type']

/** What the host does with one kind of message that clients send over the event socket. */
export type SocketMessage = {
  [Type in ClientMessageType]: {
    type: Type
    scope: Scope
    handle(socket: HostSocket, message: Extract<HostSocketClientMessage, { type: Type }>): void
  }
}[ClientMessageType]
