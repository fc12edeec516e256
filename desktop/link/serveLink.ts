import type { WebSocket } from 'ws'
import { createHttpBridge, type HttpBridge } from '../httpBridge/createHttpBridge.ts'
import {
  decodeLinkMessage,
  encodeLinkMessage,
  type Failure,
  type ShellMessage,
  type WindowMessage,
} from './linkMessage.ts'

/** One page's connection. A reloaded page has a new one. */
export type Link = {
  readonly bridge: HttpBridge
  /** Whether the page has ever listened for this event. */
  hears(name: string): boolean
  /** Lost where nobody listens. */
  send(name: string, value?: unknown): void
  /** What the page has not taken yet. */
  waitingBytes(): number
  closed: Promise<void>
  close(): void
}

export type LinkHandlers = {
  call(name: string, argument: unknown, link: Link): unknown
  listen(name: string): void
}

export function serveLink(socket: WebSocket, handlers: LinkHandlers): Link {
  const heard = new Set<string>()
  const post = (message: ShellMessage) => socket.send(encodeLinkMessage(message))
  const link: Link = {
    bridge: createHttpBridge((frame) => post({ kind: 'frame', frame })),
    hears: (name) => socket.readyState === socket.OPEN && heard.has(name),
    send(name, value) {
      if (link.hears(name)) post({ kind: 'event', name, value })
    },
    waitingBytes: () => socket.bufferedAmount,
    closed: new Promise((resolve) => socket.once('close', () => resolve())),
    close: () => socket.close(),
  }

  async function answer(id: number, name: string, argument: unknown) {
    try {
      post({ kind: 'result', id, value: await handlers.call(name, argument, link) })
    } catch (error) {
      post({ kind: 'failure', id, failure: describeFailure(error) })
    }
  }

  function take(message: WindowMessage) {
    if (message.kind === 'call') return void answer(message.id, message.name, message.argument)
    if (message.kind === 'frame') return link.bridge.take(message.frame)
    heard.add(message.name)
    handlers.listen(message.name)
  }

  socket.on('message', (data: Buffer) => {
    try {
      take(decodeLinkMessage(data))
    } catch {
      // Nobody knows what was asked. The page's open calls fail, and it links anew.
      socket.terminate()
    }
  })
  socket.once('close', link.bridge.close)
  return link
}

function describeFailure(error: unknown): Failure {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) }
  const { name, message, code, status } = error as Failure
  return { name, message, code, status }
}
