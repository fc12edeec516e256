import {
  Agent,
  createServer,
  type IncomingMessage,
  type RequestListener,
  type ServerResponse,
} from 'node:http'
import { Agent as SecureAgent, createServer as createSecureServer } from 'node:https'
import type { AddressInfo, LookupFunction, Socket } from 'node:net'
import { connect, TLSSocket } from 'node:tls'
import { createProxyServer } from 'httpxy'
import type { Certificate } from '../access/certificate.ts'
import { MAX_HEADER_SIZE } from '../http/maxHeaderSize.ts'
import type { Passes } from './forwardPasses.ts'

export type ForwardServer = { port: number; close(): Promise<void> }

type Options = {
  targetPort: number
  passes: Passes
  /** Lets other devices connect. Without a certificate, only programs on this machine can. */
  tls?: Certificate
}

/**
 * Returns both loopback addresses. Development servers listen on either, and `localhost` doesn't stand for
 * both on every machine.
 */
const lookupLoopback: LookupFunction = (_name, _options, answer) =>
  answer(null, [
    { address: '127.0.0.1', family: 4 },
    { address: '::1', family: 6 },
  ])

const TO_LOOPBACK = { lookup: lookupLoopback, autoSelectFamily: true }
const PATIENCE_MS = 2_000

const PLAIN_TEXT = { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }

export async function openForwardServer({ targetPort, passes, tls }: Options): Promise<ForwardServer> {
  // The program behind the port gets requests that look like those of a browser on this machine.
  const proxy = createProxyServer({
    changeOrigin: true,
    autoRewrite: true,
    xfwd: true,
    protocolRewrite: tls ? 'https' : 'http',
    // Accept self-signed certificates, because development servers use them.
    secure: false,
  })
  const plain = { target: `http://localhost:${targetPort}`, agent: new Agent(TO_LOOPBACK) }
  const secure = { target: `https://localhost:${targetPort}`, agent: new SecureAgent(TO_LOOPBACK) }
  let way: typeof plain = plain

  function admit(request: IncomingMessage): string | undefined {
    const { origin, host } = request.headers
    if (origin !== undefined && URL.canParse(origin) && new URL(origin).host === host) {
      request.headers.origin = way.target
      // Some programs refuse forms from other sites: they compare the origin with the `x-forwarded` headers.
      // The origin is now the program's own address, so these headers must contain the same address.
      const { host: ownHost, protocol } = new URL(way.target)
      request.headers['x-forwarded-host'] = ownHost
      request.headers['x-forwarded-proto'] = protocol.slice(0, -1)
      request.headers['x-forwarded-port'] = String(targetPort)
    }
    return passes.admit(request)
  }

  /**
   * Called when a request fails. Checks whether the program behind the port uses HTTP or HTTPS. If the host
   * has assumed the wrong one, makes the browser repeat its request. Returns whether the browser has got an
   * answer.
   */
  async function isAskedAgain(
    request: IncomingMessage,
    response: ServerResponse,
    taken: typeof plain,
  ): Promise<boolean> {
    way = (await speaksTls(targetPort)) ? secure : plain
    if (way === taken || response.headersSent) return response.headersSent
    for (const name of response.getHeaderNames()) response.removeHeader(name)
    // Browsers take a path that begins with two slashes for the address of another machine, so keep only one.
    response.writeHead(307, { location: request.url?.replace(/^[/\\]+/, '/') }).end()
    return true
  }

  // Many programs that only accept HTTPS answer an HTTP request with an error page. Check for that before the
  // browser gets the page.
  proxy.on('proxyRes', (page, request, response) => {
    if (page.statusCode !== 400 || request.method !== 'GET' || page.socket instanceof TLSSocket) return
    const pass = page.pipe.bind(page)
    page.pipe = (to) => {
      void isAskedAgain(request, response, plain).then((isDone) => isDone || pass(to))
      return to
    }
  })

  const answer: RequestListener = (request, response) => {
    const pass = passes.redeemEntry(request)
    const sessionId = pass === undefined ? admit(request) : undefined
    if (pass !== undefined) {
      response.writeHead(303, {
        location: '/',
        'set-cookie': `${pass}; Path=/; HttpOnly; SameSite=Lax${tls ? '; Secure' : ''}`,
        'cache-control': 'no-store',
        'referrer-policy': 'no-referrer',
      })
      response.end()
    } else if (sessionId === undefined) {
      response.writeHead(401, PLAIN_TEXT).end("Open this port from Quorvane's ports panel.")
    } else {
      passes.hold(sessionId, request.socket)
      const taken = way
      proxy.web(request, response, taken).catch(async () => {
        if (response.headersSent) return response.destroy()
        if (await isAskedAgain(request, response, taken)) return
        response.writeHead(502, PLAIN_TEXT).end(`Nothing is listening on port ${targetPort}.`)
      })
    }
  }
  const limits = { maxHeaderSize: MAX_HEADER_SIZE }
  const server = tls
    ? createSecureServer({ ...limits, key: tls.key, cert: tls.cert }, answer)
    : createServer(limits, answer)
  server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
    socket.on('error', () => socket.destroy())
    const sessionId = admit(request)
    if (sessionId === undefined) {
      socket.once('finish', () => socket.destroy())
      return void socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n')
    }
    passes.hold(sessionId, socket)
    proxy.ws(request, socket, way, head).catch(() => socket.destroy())
  })

  /** All connections. The server itself stops tracking those that become web sockets. */
  const sockets = new Set<Socket>()
  server.on('connection', (socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    if (tls) server.listen(0, resolve)
    else server.listen(0, '127.0.0.1', resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const socket of sockets) socket.destroy()
      await closed
    },
  }
}

/**
 * Whether a program speaks TLS. Called after a failed request: the host first assumes plain HTTP, and a
 * restarted program may have changed its protocol.
 */
function speaksTls(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ ...TO_LOOPBACK, host: 'localhost', port, rejectUnauthorized: false })
    const end = (isSecure: boolean) => {
      resolve(isSecure)
      socket.destroy()
    }
    socket
      .setTimeout(PATIENCE_MS, () => end(false))
      .on('secureConnect', () => end(true))
      .on('error', () => end(false))
  })
}
