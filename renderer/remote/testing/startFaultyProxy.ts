import { createServer, request, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { WebSocket, WebSocketServer } from 'ws'
import { SESSION_EXPIRED_REASON } from '../../contracts/wire/names.ts'

/**
 * A proxy between a client and a host, which simulates an unreliable connection. The proxy keeps its address
 * when the address of the host changes.
 */
export interface FaultyProxy {
  readonly address: string
  /** The current address of the host. */
  target: string
  /** While set, requests fail and no socket opens. */
  isDown: boolean
  answerDelayMs: number
  /** Delays the opening of sockets. */
  socketDelayMs: number
  /** How many answers to the next `POST` requests for threads to drop, after the host has handled them. */
  answersToLose: number
  /** How many of the next event frames to drop. */
  eventsToSkip: number
  /** Every request that the proxy has passed on to the host, as in `POST /api/threads/1/send`. */
  readonly requests: string[]
  cutSockets(): void
  /** Makes all access tokens in use expire now. */
  expireTokens(): void
  /** Simulates that the host revokes all sessions, so that their tokens become useless. */
  refuseCredentials(): void
  close(): Promise<void>
}

export async function startFaultyProxy(target: string): Promise<FaultyProxy> {
  const server = createServer((incoming, response) => {
    forward(incoming, response).catch(() => response.destroy())
  })
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (incoming, stream, head) => void connect(incoming, stream, head))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const tokensInUse = new Set<string>()
  const expiredTokens = new Set<string>()

  const proxy: FaultyProxy = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    target,
    isDown: false,
    answerDelayMs: 0,
    socketDelayMs: 0,
    answersToLose: 0,
    eventsToSkip: 0,
    requests: [],
    cutSockets() {
      for (const socket of sockets.clients) socket.terminate()
    },
    expireTokens() {
      for (const token of tokensInUse) expiredTokens.add(token)
      for (const socket of sockets.clients) socket.close(1008, SESSION_EXPIRED_REASON)
    },
    refuseCredentials() {
      for (const token of tokensInUse) expiredTokens.add(token)
      for (const socket of sockets.clients) socket.close(1008, 'Revoked')
    },
    async close() {
      // Refuse new connections first, because sockets that are still opening can't be closed by `cutSockets`.
      proxy.isDown = true
      proxy.cutSockets()
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
  return proxy

  async function forward(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    if (proxy.isDown) return void response.destroy()
    const body: Buffer[] = []
    for await (const chunk of incoming) body.push(chunk as Buffer)
    const { method = 'GET', url = '/' } = incoming
    const { authorization } = incoming.headers
    if (authorization) tokensInUse.add(authorization)
    if (authorization && expiredTokens.has(authorization) && url.startsWith('/api/')) {
      response.writeHead(401, { 'content-type': 'application/json' })
      return void response.end('{"error":{"code":"unauthorized","message":"Sign in again."}}')
    }
    proxy.requests.push(`${method} ${url}`)
    const answer = await ask(method, url, incoming.headers, Buffer.concat(body))
    if (proxy.answerDelayMs > 0) await new Promise((resolve) => setTimeout(resolve, proxy.answerDelayMs))
    const isLost = method === 'POST' && proxy.answersToLose > 0 && url.startsWith('/api/threads/')
    if (isLost) proxy.answersToLose--
    if (proxy.isDown || isLost) return void response.destroy()
    response.writeHead(answer.status, answer.headers)
    response.end(answer.body)
  }

  function ask(method: string, url: string, headers: IncomingMessage['headers'], body: Buffer) {
    return new Promise<{ status: number; headers: IncomingMessage['headers']; body: Buffer }>(
      (resolve, reject) => {
        const { host } = new URL(proxy.target)
        const outgoing = request(
          new URL(url, proxy.target),
          { method, headers: { ...headers, host }, agent: false },
          (answer) => {
            const chunks: Buffer[] = []
            answer.on('data', (chunk: Buffer) => chunks.push(chunk))
            answer.on('error', reject)
            answer.on('end', () =>
              resolve({
                status: answer.statusCode ?? 502,
                headers: answer.headers,
                body: Buffer.concat(chunks),
              }),
            )
          },
        )
        outgoing.on('error', reject)
        outgoing.end(body)
      },
    )
  }

  /**
   * Connects to the host first, and only then opens the client's socket. Otherwise, the client would consider
   * itself connected too early, and miss the events that the host sends before the proxy is connected to it.
   */
  async function connect(incoming: IncomingMessage, stream: Duplex, head: Buffer): Promise<void> {
    stream.on('error', () => stream.destroy())
    if (proxy.isDown) return void stream.destroy()
    if (proxy.socketDelayMs > 0) await new Promise((resolve) => setTimeout(resolve, proxy.socketDelayMs))
    if (stream.destroyed) return
    const host = new WebSocket(new URL(incoming.url ?? '/', proxy.target.replace('http', 'ws')))
    stream.on('close', () => host.terminate())
    host.on('error', () => stream.destroy())
    host.on('open', () => {
      if (proxy.isDown) stream.destroy()
      else sockets.handleUpgrade(incoming, stream, head, (client) => join(client, host))
    })
  }

  function join(client: WebSocket, host: WebSocket): void {
    client.on('error', () => client.terminate())
    host.on('close', (code, reason) => {
      // Reserved codes mean a lost connection, and can't be sent.
      if (code >= 1000 && code !== 1005 && code !== 1006) client.close(code, reason)
      else client.terminate()
    })
    host.on('message', (data: Buffer) => {
      const text = data.toString()
      if (proxy.eventsToSkip > 0 && text.startsWith('{"type":"event"')) proxy.eventsToSkip--
      else client.send(text)
    })
    client.on('message', (data: Buffer) => host.send(data.toString()))
  }
}
