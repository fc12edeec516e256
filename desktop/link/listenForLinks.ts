import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { WebSocketServer, type WebSocket } from 'ws'
import { hashSecret, newSecret } from '../../host/http/secrets.ts'

export type LinkServer = {
  address: string
  /** A secret for one window. Whoever shows it is that window, until it is revoked. */
  admit(onLink: (socket: WebSocket) => void): { secret: string; revoke(): void }
  close(): Promise<void>
}

/** On a port of its own, so that nothing that makes the host reachable from elsewhere takes it along. */
export async function listenForLinks(origin: string): Promise<LinkServer> {
  const windows = new Map<string, (socket: WebSocket) => void>()
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    // The secret comes as subprotocol: addresses end up in logs.
    verifyClient: ({ req: { headers } }: { req: { headers: Record<string, unknown> } }) =>
      headers.origin === origin && windows.has(hashSecret(String(headers['sec-websocket-protocol']))),
  })
  server.on('connection', (socket) => {
    socket.on('error', () => socket.terminate())
    windows.get(hashSecret(socket.protocol))?.(socket)
  })
  await once(server, 'listening')
  return {
    address: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    admit(onLink) {
      const secret = newSecret()
      windows.set(hashSecret(secret), onLink)
      return { secret, revoke: () => void windows.delete(hashSecret(secret)) }
    },
    /** Reads to their end what closing windows still had to say. */
    async close() {
      const patience = setTimeout(() => server.clients.forEach((socket) => socket.terminate()), 1000)
      await new Promise((resolve) => server.close(resolve))
      clearTimeout(patience)
    },
  }
}
