import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer, type WebSocket } from 'ws'
import { hashSecret, newSecret } from '../../host/http/secrets.ts'

export type LinkServer = {
  address: string
  /**
   * Creates a secret for one window. `onLink` gets every connection that uses this secret, until it is
   * revoked.
   */
  admit(onLink: (socket: WebSocket) => void, who?: 'client' | 'developer-tools'): Pass
  close(): Promise<void>
}

type Pass = { secret: string; revoke(): void }

/** The origin of the browser's own page for developer tools. No website can have it. */
const DEVELOPER_TOOLS = 'devtools://devtools'

/**
 * Starts the server to which windows connect. It has its own port, because the host's port may be open to
 * other devices.
 */
export async function listenForLinks(origin: string): Promise<LinkServer> {
  const windows = new Map<string, (socket: WebSocket) => void>()
  const keyOf = (secret: string, who: string) => `${who} ${hashSecret(secret)}`
  // The client sends its secret as a WebSocket subprotocol, because addresses may be logged. Developer tools
  // can only send it in the address.
  function keyShown({ headers, url = '' }: IncomingMessage) {
    if (headers.origin === DEVELOPER_TOOLS) return keyOf(url.slice(1), 'developer-tools')
    return headers.origin === origin ? keyOf(String(headers['sec-websocket-protocol']), 'client') : ''
  }
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    verifyClient: ({ req }: { req: IncomingMessage }) => windows.has(keyShown(req)),
  })
  server.on('connection', (socket, request) => {
    socket.on('error', () => socket.terminate())
    windows.get(keyShown(request))?.(socket)
  })
  await once(server, 'listening')
  return {
    address: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    admit(onLink, who = 'client') {
      const secret = newSecret()
      windows.set(keyOf(secret, who), onLink)
      return { secret, revoke: () => void windows.delete(keyOf(secret, who)) }
    },
    /** Stops the server, but first waits for the last messages of closing windows. */
    async close() {
      const patience = setTimeout(() => server.clients.forEach((socket) => socket.terminate()), 1000)
      await new Promise((resolve) => server.close(resolve))
      clearTimeout(patience)
    },
  }
}
