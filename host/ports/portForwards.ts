import { randomUUID } from 'node:crypto'
import { Agent, createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo, LookupFunction, Socket } from 'node:net'
import { createProxyServer } from 'httpxy'
import type { PortForward } from '../../renderer/contracts/records/hosts/forwardedPort.ts'
import { HostError } from '../http/hostError.ts'
import { hashSecret, newSecret } from '../http/secrets.ts'
import { createTickets, type Tickets } from '../http/tickets.ts'

const ENTRY_LIFETIME_MS = 10 * 60_000
const ENTRY_QUERY = 'quorvane-entry'
const COOKIE_PREFIX = 'quorvane-forward-'

type Forward = PortForward & { entries: Tickets<true>; passes: Set<string>; close(): Promise<void> }

export type PortForwards = {
  list(): PortForward[]
  /** The forward of this port, which may run already. */
  start(targetPort: number): Promise<PortForward>
  stop(id: string): Promise<void>
  /** A path of the host that lets one browser in, once. */
  enterPath(id: string): string
  /** The header with which other programs get in. */
  connectTicket(id: string): string
  /** Where the browser that follows an entry goes on. */
  entryAddress(id: string, entry: string, hostName: string): string
  close(): Promise<void>
}

/**
 * Ports of this machine, each served by a listener of its own. Pages that come from there are of another origin
 * than the client, whose stored tokens they must never reach.
 */
export function createPortForwards(): PortForwards {
  const forwards = new Map<string, Forward>()
  const starting = new Map<number, Promise<Forward>>()

  function find(id: string): Forward {
    const forward = forwards.get(id)
    if (!forward) throw new HostError(404, 'forward_not_found', 'This port is no longer forwarded.')
    return forward
  }

  async function open(targetPort: number): Promise<Forward> {
    const entries = createTickets<true>({ lifetimeMs: ENTRY_LIFETIME_MS, once: true })
    const passes = new Set<string>()
    const server = serveForward(targetPort, entries, passes)
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(0, '127.0.0.1', resolve)
    })
    const { port: listenPort } = server.address() as AddressInfo
    const sockets = new Set<Socket>()
    server.on('connection', (socket) => {
      sockets.add(socket)
      socket.once('close', () => sockets.delete(socket))
    })
    const forward: Forward = {
      id: randomUUID(),
      targetPort,
      listenPort,
      entries,
      passes,
      async close() {
        const closed = new Promise((resolve) => server.close(resolve))
        // The server no longer knows those that became web sockets.
        for (const socket of sockets) socket.destroy()
        await closed
      },
    }
    forwards.set(forward.id, forward)
    return forward
  }

  return {
    list: () => [...forwards.values()].map(describe),
    async start(targetPort) {
      const known = [...forwards.values()].find((forward) => forward.targetPort === targetPort)
      if (known) return describe(known)
      const opening = starting.get(targetPort) ?? open(targetPort).finally(() => starting.delete(targetPort))
      starting.set(targetPort, opening)
      return describe(await opening)
    },
    async stop(id) {
      const forward = find(id)
      forwards.delete(id)
      await forward.close()
    },
    enterPath: (id) => `/forward/${id}/${find(id).entries.issue(true)}`,
    connectTicket: (id) => `Cookie: ${issuePass(find(id).listenPort, find(id).passes)}`,
    entryAddress(id, entry, hostName) {
      return `http://${hostName}:${find(id).listenPort}/?${new URLSearchParams({ [ENTRY_QUERY]: entry })}`
    },
    async close() {
      await Promise.allSettled(starting.values())
      await Promise.all([...forwards.values()].map((forward) => forward.close()))
      forwards.clear()
    },
  }
}

const describe = ({ id, targetPort, listenPort }: Forward): PortForward => ({ id, targetPort, listenPort })

function issuePass(listenPort: number, passes: Set<string>): string {
  const pass = newSecret()
  passes.add(hashSecret(pass))
  return `${COOKIE_PREFIX}${listenPort}=${pass}`
}

/** Development servers listen on either address, and not every machine knows both as `localhost`. */
const lookupLoopback: LookupFunction = (_name, _options, answer) =>
  answer(null, [
    { address: '127.0.0.1', family: 4 },
    { address: '::1', family: 6 },
  ])

function serveForward(targetPort: number, entries: Tickets<true>, passes: Set<string>): Server {
  const target = `http://localhost:${targetPort}`
  const agent = new Agent({ lookup: lookupLoopback, autoSelectFamily: true })
  // Whoever listens there sees a request of this machine's own browser.
  const proxy = createProxyServer({
    target,
    changeOrigin: true,
    autoRewrite: true,
    ws: true,
    xfwd: true,
    agent,
  })
  const listenPort = () => (server.address() as AddressInfo).port

  /** Cookies know no ports: each forwarded program would get the passes of all others. */
  function admit(request: IncomingMessage): boolean {
    const cookies = (request.headers.cookie ?? '').split(/;\s*/)
    const pass = cookies.find((cookie) => cookie.startsWith(`${COOKIE_PREFIX}${listenPort()}=`))
    request.headers.cookie = cookies.filter((cookie) => !cookie.startsWith(COOKIE_PREFIX)).join('; ')
    if (!request.headers.cookie) delete request.headers.cookie
    const { origin, host } = request.headers
    if (origin !== undefined && URL.canParse(origin) && new URL(origin).host === host) {
      request.headers.origin = target
    }
    return pass !== undefined && passes.has(hashSecret(pass.slice(pass.indexOf('=') + 1)))
  }

  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '/', 'http://localhost')
    const entry = url.searchParams.get(ENTRY_QUERY)
    if (entry !== null && entries.redeem(entry)) {
      response.writeHead(303, {
        location: '/',
        'set-cookie': `${issuePass(listenPort(), passes)}; Path=/; HttpOnly; SameSite=Lax`,
        'cache-control': 'no-store',
        'referrer-policy': 'no-referrer',
      })
      response.end()
    } else if (admit(request)) {
      proxy.web(request, response).catch(() => tellUnreachable())
    } else {
      response.writeHead(401, PLAIN_TEXT).end('Open this port from the ports panel of Quorvane.')
    }

    function tellUnreachable(): void {
      if (response.headersSent) return void response.destroy()
      response.writeHead(502, PLAIN_TEXT).end(`Nothing answers at port ${targetPort}.`)
    }
  })
  server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
    socket.on('error', () => socket.destroy())
    if (!admit(request)) return void socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n')
    proxy.ws(request, socket, {}, head).catch(() => socket.destroy())
  })
  return server
}

const PLAIN_TEXT = { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }
