import type { WebSocket } from 'ws'
import { createHttpBridge, type HttpBridge } from '../httpBridge/createHttpBridge.ts'
import {
  decodeLinkMessage,
  encodeLinkMessage,
  type Failure,
  type ShellMessage,
  type WindowMessage,
} from './linkMessage.ts'

/**
 * The desktop shell's connection to the page in one of its windows. After a reload, the page opens a new one.
 */
export type Link = {
  readonly bridge: HttpBridge
  /** Whether the page has added a listener for this event. */
  hears(name: string): boolean
  /** Sends an event. It is lost if the page has no listener for it. */
  send(name: string, value?: unknown): void
  /** The number of bytes that haven't been sent yet. */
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
      // A message that can't be read can't be answered either. Close the connection, so that the page's
      // waiting calls fail and the page connects again.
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
