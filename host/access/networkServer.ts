import { createServer, type Server } from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import { HostError } from '../http/hostError.ts'
import { MAX_HEADER_SIZE } from '../http/maxHeaderSize.ts'
import { createTally } from '../http/tally.ts'
import type { Certificate } from './certificate.ts'

/**
 * The maximum number of connections per address. A browser opens up to six for requests, and one for each
 * window.
 */
const MAX_PER_ADDRESS = 128

/**
 * The answer to plain HTTP, which makes the browser switch to HTTPS. Browsers use plain HTTP if the user
 * types the address without `https://`, and would show an empty page without this answer.
 */
const SENDS_TO_TLS = [
  'HTTP/1.1 400 Bad Request',
  'Content-Type: text/html; charset=utf-8',
  'Cache-Control: no-store',
  'Connection: close',
  '',
  "<!doctype html><script>location.protocol = 'https:'</script>This address begins with https://",
].join('\r\n')

export type NetworkServer = { port: number; close(): void }

/**
 * Listens for other devices, with TLS only: anyone who intercepted a token could run commands on this
 * machine.
 */
export async function openNetworkServer(options: {
  certificate: Certificate
  port: number
  /** Attaches the host's request handlers to the server. */
  serve(server: Server): void
}): Promise<NetworkServer> {
  const { certificate, port, serve } = options
  const server = createServer({
    key: certificate.key,
    cert: certificate.cert,
    minVersion: 'TLSv1.2',
    handshakeTimeout: 10_000,
    connectionsCheckingInterval: 5_000,
    maxHeaderSize: MAX_HEADER_SIZE,
  })
  serve(server)
  /**
   * All open connections, so that `close` can end them. The server itself stops tracking those that become
   * WebSockets.
   */
  const connections = new Set<Socket>()
  const perAddress = createTally()
  server.on('connection', (connection: Socket) => {
    const from = connection.remoteAddress ?? ''
    connections.add(connection)
    connection.once('close', () => {
      connections.delete(connection)
      perAddress.add(from, -1)
    })
    if (perAddress.add(from, 1) > MAX_PER_ADDRESS) connection.destroy()
  })
  server.on('tlsClientError', (error: NodeJS.ErrnoException, { remoteAddress, remotePort }) => {
    if (error.code !== 'ERR_SSL_HTTP_REQUEST') return
    for (const connection of connections)
      if (connection.remotePort === remotePort && connection.remoteAddress === remoteAddress)
        connection.end(SENDS_TO_TLS)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => reject(explain(error, port)))
    server.listen(port, resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close()
      for (const connection of connections) connection.destroy()
    },
  }
}

function explain(error: NodeJS.ErrnoException, port: number): Error {
  if (error.code !== 'EADDRINUSE') return error
  return new HostError(409, 'port_in_use', `Port ${port} is already taken.`)
}
