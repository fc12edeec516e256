/*
 * Builds an in-memory socket that records what is sent and lets a test deliver frames through
 * `receive`.
 */
import type { SocketHandle } from '../sockets/directSocket.ts'

export type TestSocket = ReturnType<typeof createTestSocket>

export function createTestSocket(url: string) {
  const socket = {
    url: new URL(url),
    sent: [] as unknown[],
    isClosed: false,
    ...({ onopen: null, onmessage: null, onclose: null } as Pick<
      SocketHandle,
      'onopen' | 'onmessage' | 'onclose'
    >),
    send: (text: string) => void socket.sent.push(JSON.parse(text)),
    // Sets only the flag; `onclose` isn't called.
    close: () => void (socket.isClosed = true),
    receive: (frame: object) => socket.onmessage?.({ data: JSON.stringify(frame) }),
  }
  return socket
}
