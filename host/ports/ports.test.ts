/*
 * Exercises listing, closing and forwarding of ports against a running host, and checks the three
 * output parsers on fixed text. Small child Node processes act as the programs behind the ports:
 * each prints the port it got, and the tests then find, end or forward that port through the host.
 * The forwarding tests take a browser's steps: request a forward, use its entrance path or ticket,
 * then send the resulting cookie to the forward's own port. The host is started once and shared,
 * so sessions and settings that one test leaves behind are still there for the next.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { request as secureRequest } from 'node:https'
import { networkInterfaces } from 'node:os'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import type { LocalListeningPort } from '../../renderer/contracts/procedures/groups/desktop.ts'
import type { HostPorts, StartedPortForward } from '../../renderer/contracts/records/hosts/forwardedPort.ts'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { type Certificate, openCertificate } from '../access/certificate.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { parseLsof, parseNetstat, parseSs } from './listeningPorts.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/**
 * Test with the IPv6 address if this machine has one, because many development servers listen only there.
 * Containers often lack it.
 */
const LOOPBACK = Object.values(networkInterfaces()).some((all) =>
  all?.some(({ address }) => address === '::1'),
)
  ? '::1'
  : '127.0.0.1'

/**
 * The script runs through `node -e`, so it gets its settings from the TLS variable and the
 * inserted loopback address. The doubled backslashes become `\r\n` in the child's own source. The
 * `door` reads the first chunk of each connection to tell TLS, whose handshake record starts with
 * byte 22, from plain HTTP. It then puts the chunk back with `unshift`, since the real server must
 * parse the connection from its first byte.
 */
const SERVER = `
  const { TLS } = process.env
  const server = require(TLS ? 'https' : 'http').createServer(JSON.parse(TLS || '{}'), (request, response) => {
    const { cookie, origin, host, 'x-forwarded-host': askedHost } = request.headers
    if (request.url === '/moved') response.writeHead(302, { location: 'http://' + host + '/new' }).end()
    else if (request.url === '/endless') response.write('first')
    else if (request.url === '/wrong') response.writeHead(400).end('No such bread')
    else response.end(JSON.stringify({ cookie, origin, host, askedHost }))
  })
  new (require('ws').WebSocketServer)({ server }).on('connection', (socket) => socket.send('hello'))
  // Like many HTTPS servers, answer a plain HTTP request with an error page.
  const door = require('net').createServer((socket) => socket.once('data', (first) => {
    if (TLS && first[0] !== 22) return socket.end('HTTP/1.0 400 Bad Request\\r\\n\\r\\nOnly secure requests')
    socket.pause().unshift(first)
    server.emit('connection', socket)
    if (!TLS) socket.resume()
  }))
  door.listen(0, '${LOOPBACK}', () => console.log(door.address().port))`

const children: ChildProcess[] = []
afterAll(() => children.forEach((child) => child.kill()))

/**
 * Without a certificate, TLS is an empty string, which the script takes as a request for plain
 * HTTP.
 */
async function startServer(tls?: Certificate): Promise<{ child: ChildProcess; port: number }> {
  const env = { ...process.env, TLS: tls ? JSON.stringify(tls) : '' }
  const child = spawn(process.execPath, ['-e', SERVER], { env, stdio: ['ignore', 'pipe', 'ignore'] })
  // Registered before the wait below, so that the child is killed at the end even if it never
  // reports a port.
  children.push(child)
  // The script prints its port once it listens, so the first output also means that connections
  // are accepted from now on.
  const [line] = (await once(child.stdout, 'data')) as [Buffer]
  return { child, port: Number(line) }
}

async function localPort(port: number): Promise<LocalListeningPort | undefined> {
  const { ports } = (await host.callAsWindow('listLocalPorts', {})) as { ports: LocalListeningPort[] }
  return ports.find((found) => found.port === port)
}

it('lists a listening program with its web address, and ends it, but not a new process with the same id', async () => {
  const { child, port } = await startServer()
  // List the ports repeatedly: on a busy machine, the program may answer too late to be recognized as a web
  // server the first time.
  await expect
    .poll(() => localPort(port))
    .toMatchObject({ address: LOOPBACK, pid: child.pid, url: `http://localhost:${port}/`, canClose: true })
  // The start time must be sent back exactly as the host listed it, so it is taken from a listing
  // and not computed here.
  const found = await localPort(port)
  const wanted = { port, address: LOOPBACK, pid: child.pid, processStartedAt: found?.processStartedAt }
  // If the start time differs, another process has got the same id, so the host must not end it.
  const other = await host.callAsWindow('closeLocalPort', { ...wanted, processStartedAt: 'yesterday' })
  expect(other).toEqual({ closed: false })
  // A process ended by a signal has a null `exitCode` and a `signalCode` such as `SIGTERM`, so
  // both must be null to prove that the child still runs.
  expect(child.exitCode ?? child.signalCode).toBeNull()

  expect(await host.callAsWindow('closeLocalPort', wanted)).toEqual({ closed: true })
  // Read once, without polling: the port must be gone by the time the host has answered that it
  // closed the program.
  expect(await localPort(port)).toBeUndefined()
})

it('never ends the host itself', async () => {
  const own = Number(new URL(host.address).port)
  const found = await localPort(own)
  expect(found?.canClose).toBe(false)
  // Unlike a process with another start time, which gives `closed: false`, the host's own port
  // makes the call fail.
  await expect(host.callAsWindow('closeLocalPort', found)).rejects.toThrow('belongs to Quorvane')
  const { detected } = await host.client.get<HostPorts>('/api/ports')
  expect(detected.map(({ port }) => port)).not.toContain(own)
})

it('forwards pages and web sockets to authorised browsers, on a separate origin', async () => {
  const { port: targetPort } = await startServer()
  const started = await host.client.post<StartedPortForward>('/api/ports/forward', { targetPort })
  const page = `http://127.0.0.1:${started.forward.listenPort}`
  expect((await fetch(page)).status).toBe(401)

  // Redirects aren't followed, so that each step can be checked: the host's path leads to an entry
  // address on the forward's origin, and that address sets the cookie and leads to `/`.
  const entrance = await fetch(host.address + started.enterPath, { redirect: 'manual' })
  const entry = entrance.headers.get('location') ?? ''
  expect(new URL(entry).origin).toBe(page)
  const entered = await fetch(entry, { redirect: 'manual' })
  const pass = entered.headers.get('set-cookie')?.split(';')[0] ?? ''
  expect(entered.headers.get('location')).toBe('/')
  // The entry was used up by the request above, so the same address gives no second pass.
  expect((await fetch(entry, { redirect: 'manual' })).status).toBe(401)

  // Browsers send cookies to all ports, so the request contains access cookies for other forwarded ports as
  // well. The program must get none of them.
  const headers = { cookie: `a=1; ${pass}; quorvane-forward-1=x`, origin: page }
  const seen = await (await fetch(page, { headers })).json()
  expect(seen).toEqual({
    cookie: 'a=1',
    origin: `http://localhost:${targetPort}`,
    host: `localhost:${targetPort}`,
    // The request's headers must name the program's own address instead of the forwarded one. Many programs
    // refuse a form that seems to come from another address.
    askedHost: `localhost:${targetPort}`,
  })
  // The program builds this redirect from the `Host` header it received, so it names `localhost`
  // and the target port. The forward must translate it back, or the browser would leave the
  // forwarded origin.
  const moved = await fetch(`${page}/moved`, { headers, redirect: 'manual' })
  expect(moved.headers.get('location')).toBe(`${page}/new`)
  // An error of the program itself must arrive with its own status and text. The HTTPS test below
  // has another kind of 400, the refusal of plain HTTP, which must not reach the browser.
  const wrong = await fetch(`${page}/wrong`, { headers })
  expect([wrong.status, await wrong.text()]).toEqual([400, 'No such bread'])

  const socket = new WebSocket(page.replace('http', 'ws'), { headers })
  expect(String((await once(socket, 'message'))[0])).toBe('hello')
  // This isn't a valid address, but any web page can make a browser request it, so the host must cope with
  // it.
  expect((await fetch(`${page}//`)).status).toBe(401)
  const stranger = new WebSocket(page.replace('http', 'ws'))
  // `once` rejects when the socket emits `error` first, and the message of `ws` contains the
  // status of the refused upgrade.
  await expect(once(stranger, 'open')).rejects.toThrow('401')

  // A client that is connected through another host can't open the forwarded port, because it only reaches
  // that other host's address.
  const far = { headers: { [HEADERS.throughParent]: '1' } }
  await expect(host.client.post('/api/ports/enter', { id: started.forward.id }, far)).rejects.toMatchObject({
    code: 'forward_browser_unavailable',
  })

  // The listener is added before the forward is stopped, so the event can't be missed. Stopping
  // must also end connections that are already open, not just refuse new ones.
  const ended = once(socket, 'close')
  await host.client.post('/api/ports/unforward', { id: started.forward.id })
  await ended
  // The fetch must fail outright. An answer of 401 would mean that the forward's server still
  // listens.
  await expect(fetch(page)).rejects.toThrow()
  const enter = host.client.post('/api/ports/enter', { id: started.forward.id })
  await expect(enter).rejects.toMatchObject({ status: 404, code: 'forward_not_found' })
})

it('forwards a server that accepts only HTTPS', async () => {
  const { port: targetPort } = await startServer(await openCertificate(host.dataDir))
  const started = await host.client.post<StartedPortForward>('/api/ports/forward', { targetPort })
  const page = `http://127.0.0.1:${started.forward.listenPort}`
  // The ticket is a whole header line, `Cookie: name=value`. Using its value directly skips the
  // entrance steps that a browser needs.
  const cookie = started.connectTicket?.replace('Cookie: ', '') ?? ''
  const seen = await fetch(page, { headers: { cookie, origin: page } })
  expect(await seen.json()).toMatchObject({ host: `localhost:${targetPort}` })
  const moved = await fetch(`${page}/moved`, { headers: { cookie }, redirect: 'manual' })
  expect(moved.headers.get('location')).toBe(`${page}/new`)
  const socket = new WebSocket(page.replace('http', 'ws'), { headers: { cookie } })
  expect(String((await once(socket, 'message'))[0])).toBe('hello')
})

/**
 * Requests a page over HTTPS like a browser on another device, whose user has accepted the host's
 * certificate.
 */
function fetchSecurely(
  url: string,
  cookie = '',
): Promise<{ location: string; cookie: string; body: string }> {
  // Settles only after the whole body has arrived, and rejects if either the connection or the
  // answer breaks off. `node:https` doesn't follow redirects, so `location` can be read here.
  // Absent headers become empty strings.
  return new Promise((resolve, reject) => {
    const ask = secureRequest(url, { rejectUnauthorized: false, headers: { cookie } }, (response) => {
      const { location = '', 'set-cookie': cookies = [] } = response.headers
      text(response).then(
        (body) => resolve({ location, cookie: cookies[0]?.split(';')[0] ?? '', body }),
        reject, // The forward was closed during its answer.
      )
    })
    ask.on('error', reject).end()
  })
}

it('lets a paired device open a forwarded port over TLS until the device or remote access is disabled', async () => {
  const { port: targetPort } = await startServer()
  await host.callAsWindow('setRemoteAccessEnabled', { enabled: true })
  const { lanHttpBaseUrl } = (await host.callAsWindow('getRemoteAccessPairing', {})) as {
    lanHttpBaseUrl: string
  }
  const device = await host.pair(['ports:forward'])
  const { enterPath, forward } = await device.post<StartedPortForward>('/api/ports/forward', { targetPort })
  const entrance = await fetchSecurely(lanHttpBaseUrl + enterPath)
  const { origin } = new URL(entrance.location)
  // The entrance was requested over TLS, so the host opens the forward's HTTPS server and names
  // that one instead of the plain `listenPort`.
  expect(new URL(origin).protocol).toBe('https:')
  const { cookie } = await fetchSecurely(entrance.location)
  expect((await fetchSecurely(origin, cookie)).body).toContain(`localhost:${targetPort}`)

  // This page sends one chunk and never ends, so its answer is still under way when the session is
  // revoked below.
  const endless = secureRequest(`${origin}/endless`, { rejectUnauthorized: false, headers: { cookie } }).end()
  const [answer] = (await once(endless, 'response')) as [IncomingMessage]
  endless.on('error', () => undefined) // The test checks the response instead.
  // Listen before revoking, or the error could come first. `resume` discards the data, since
  // nothing else reads the answer.
  const broken = once(answer.resume(), 'error')

  const { sessions } = (await host.callAsWindow('getRemoteAccessPairing', {})) as {
    sessions: { id: string }[]
  }
  // The first session is taken to be this device's. No earlier test pairs a device, so a test that
  // does so belongs after this one.
  await host.callAsWindow('revokeRemoteAccessSession', { sessionId: sessions[0]!.id })
  await broken
  // Revoking takes away the pass but leaves the HTTPS server running, so the device gets a page
  // instead of a connection error.
  expect((await fetchSecurely(origin, cookie)).body).toContain('Open this port from')
  await host.callAsWindow('setRemoteAccessEnabled', { enabled: false })
  // The host closes its HTTPS forwards after a notice that nothing waits for, so they may outlast
  // the answer to the call above.
  await expect
    .poll(() =>
      fetchSecurely(origin, cookie).then(
        () => true,
        () => false,
      ),
    )
    .toBe(false)
  // The local server must survive: a 401 shows that it still answers and merely lacks a pass.
  expect((await fetch(`http://127.0.0.1:${forward.listenPort}`)).status).toBe(401)
})

it("refuses to list ports without permission, and to forward the host's own port", async () => {
  const viewer = await host.pair(['session:read'])
  await expect(viewer.get('/api/ports')).rejects.toMatchObject({ status: 403 })
  const own = Number(new URL(host.address).port)
  const forward = host.client.post('/api/ports/forward', { targetPort: own })
  await expect(forward).rejects.toMatchObject({ code: 'port_protected' })
})

// The parsers run while the cases are being collected, so an exception in one of them fails the
// whole file and not a single case. The samples cover an interface suffix, a socket shared by two
// processes, a `*` address, and German `netstat` output, in which the connection to port 443 is
// dropped because its peer isn't empty.
it.each([
  [
    'ss',
    parseSs(
      'LISTEN 0 511 127.0.0.53%lo:53 0.0.0.0:*\n' +
        'LISTEN 0 511 [::]:80 [::]:* users:(("nginx: worker",pid=7,fd=6),("nginx",pid=9,fd=6))',
    ),
    [
      { port: 53, address: '127.0.0.53' },
      { port: 80, address: '::', pid: 7, processName: 'nginx: worker' },
      { port: 80, address: '::', pid: 9, processName: 'nginx' },
    ],
  ],
  [
    'lsof',
    parseLsof('p7\ncnode\nf20\nn127.0.0.1:3000\nf21\nn[::1]:3001\np9\ncruby\nf5\nn*:4000'),
    [
      { port: 3000, address: '127.0.0.1', pid: 7, processName: 'node' },
      { port: 3001, address: '::1', pid: 7, processName: 'node' },
      { port: 4000, address: '0.0.0.0', pid: 9, processName: 'ruby' },
    ],
  ],
  [
    'netstat',
    parseNetstat(
      '  Proto  Lokale Adresse  Remoteadresse  Status  PID\r\n' +
        '  TCP  0.0.0.0:135  0.0.0.0:0  ABHÖREN  1040\r\n  TCP  10.0.0.2:51000  1.2.3.4:443  HERGESTELLT  8\r\n',
    ),
    [{ port: 135, address: '0.0.0.0', pid: 1040 }],
  ],
])('finds listening programs in the output of %s', (_program, sockets, expected) => {
  expect(sockets).toEqual(expected)
})
