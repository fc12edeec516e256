/*
 * Keeps one WebSocket to the desktop shell and reopens it whenever it closes. Outgoing messages go
 * straight to the open socket or wait in a queue. Incoming ones pass through `take`, which settles
 * the call with the same id, runs the listeners of an event, or hands a frame to `onFrame`.
 * Listeners survive a lost socket, but pending calls and queued messages don't.
 */
import type { HttpBridgeFrame } from '../../renderer/contracts/wire/httpBridge.ts'
import {
  decodeLinkMessage,
  encodeLinkMessage,
  type ShellMessage,
  type WindowMessage,
} from '../link/linkMessage.ts'

export type WindowLink = {
  /**
   * Calls a function of the desktop shell. Waits while the link isn't open, and rejects if the link
   * is lost before the answer.
   */
  call<Result = unknown>(name: string, argument?: unknown): Promise<Result>
  listen<Value>(name: string, listener: (value: Value) => void): () => void
  post(message: WindowMessage): void
  onFrame(frame: HttpBridgeFrame): void
  onLost(): void
}

const RECONNECT_MS = 250

export function openLink(address: string, secret: string): WindowLink {
  // Keep a reference to the browser's `WebSocket`: a script in the page could replace it later, and get the
  // secret.
  const Socket = WebSocket
  const calls = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  const listeners = new Set<{ name: string; listener(value: never): void }>()
  let open: WebSocket | undefined
  let waiting: Uint8Array<ArrayBuffer>[] = []
  let lastId = 0

  const link: WindowLink = {
    call: (name, argument) =>
      new Promise((resolve, reject) => {
        lastId += 1
        link.post({ kind: 'call', id: lastId, name, argument })
        // Answers arrive in a later task, so storing the call after posting is early enough. If
        // encoding throws, the promise rejects and no entry stays behind.
        calls.set(lastId, { resolve, reject })
      }),
    listen(name, listener) {
      // A new object for each registration lets the same function be registered twice and removed
      // separately.
      const entry = { name, listener }
      listeners.add(entry)
      // Without an open socket nothing is queued, because `onopen` announces the names of all
      // listeners.
      if (open) link.post({ kind: 'listen', name })
      return () => void listeners.delete(entry)
    },
    post(message) {
      if (open) open.send(encodeLinkMessage(message))
      else waiting.push(encodeLinkMessage(message))
    },
    onFrame() {},
    onLost() {},
  }

  function take(message: ShellMessage) {
    if (message.kind === 'frame') return link.onFrame(message.frame)
    if (message.kind === 'event') {
      // Iterates over a copy, so a listener added during an event doesn't receive that event.
      for (const { name, listener } of Array.from(listeners)) {
        try {
          if (name === message.name) listener(message.value as never)
        } catch (error) {
          reportError(error)
        }
      }
      return
    }
    const call = calls.get(message.id)
    calls.delete(message.id)
    if (message.kind === 'result') call?.resolve(message.value as never)
    else call?.reject(Object.assign(new Error(), message.failure))
  }

  function connect() {
    const socket = new Socket(address, secret)
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      open = socket
      // Needs `open` to be set already, or `post` would queue these. Announcing names before
      // sending the queue means that the shell learns of the listeners before it gets the waiting
      // calls.
      for (const name of new Set(Array.from(listeners, (each) => each.name)))
        link.post({ kind: 'listen', name })
      for (const encoded of waiting) socket.send(encoded)
      waiting = []
    }
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => take(decodeLinkMessage(new Uint8Array(data)))
    socket.onclose = () => {
      open = undefined
      waiting = []
      for (const { reject } of calls.values()) reject(new Error('The window lost its link to Quorvane.'))
      calls.clear()
      link.onLost()
      // A failed attempt to connect also fires `close`, so this retries until the shell answers.
      setTimeout(connect, RECONNECT_MS)
    }
  }

  connect()
  return link
}
