/*
 * Tests the proxy support against servers on this machine, and the choice of a proxy with a table
 * of cases. An HTTP and a SOCKS proxy forward each connection to one small site, so made-up host
 * names get an answer too. The names they record in `asked` show which requests took the proxy.
 * The environment variables and undici's dispatcher apply to the whole process, so tests that
 * change them restore them at the end.
 */
import { once } from 'node:events'
import { createServer, get, type IncomingMessage } from 'node:http'
import { connect, createServer as createTcpServer, type AddressInfo, type LookupFunction } from 'node:net'
import { text } from 'node:stream/consumers'
import { getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { expect, it, onTestFinished, vi } from 'vitest'
import { NotPublicError } from '../content/publicAddresses.ts'
import { followProxy } from './followProxy.ts'
import { proxyFor } from './proxyFor.ts'
import { httpAgentFor } from './httpAgentFor.ts'

/**
 * Starts a proxy that forwards all requests to the same test site, whatever host name they ask for, and
 * records these names.
 */
async function startProxy() {
  const asked: string[] = []
  const site = createServer((_request, response) => void response.end('site')).listen(0, '127.0.0.1')
  // A function, because the system chooses the port and `address()` returns null until the server
  // listens.
  const port = () => (site.address() as AddressInfo).port
  const proxy = createServer()
    .on('connect', ({ url, headers }: IncomingMessage, socket) => {
      // Records the target and, if there is one, the account, as in `registry.example:80 Basic
      // ...`.
      asked.push([url, headers['proxy-authorization']].filter(Boolean).join(' '))
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      const far = connect(port(), '127.0.0.1')
      socket.pipe(far).pipe(socket)
      // Without a listener, an `error` event, such as for a reset connection, would be thrown as
      // an uncaught exception.
      for (const end of [socket, far]) end.on('error', () => undefined)
    })
    .listen(0, '127.0.0.1')
  await Promise.all([once(site, 'listening'), once(proxy, 'listening')])
  onTestFinished(() => {
    for (const server of [site, proxy]) server.close().closeAllConnections()
  })
  // Many users omit "http://" in the address of their proxy.
  const address = `me:pass%20word@127.0.0.1:${(proxy.address() as AddressInfo).port}`
  // Keeps proxies from the developer's own environment out of the test. This has to come before
  // `HTTP_PROXY` is set: Windows ignores the case of these names, so it would clear that value
  // again.
  for (const name of ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy']) vi.stubEnv(name, '')
  vi.stubEnv('HTTP_PROXY', address)
  onTestFinished(() => void vi.unstubAllEnvs())
  return { asked, own: `http://127.0.0.1:${port()}/` }
}

/** Starts a SOCKS proxy that requires a password and forwards every connection to the test site. */
async function startSocksProxy(sitePort: number) {
  const asked: string[] = []
  const proxy = createTcpServer(async (socket) => {
    // Takes each `data` event for one whole message, which suits the short messages of this
    // handshake.
    const next = async () => ((await once(socket, 'data')) as [Buffer])[0]
    await next()
    socket.write(Buffer.from([5, 2]))
    // The password comes last in the message. It only matches if the client has decoded `%20` to a
    // space.
    const isKnown = (await next()).toString().endsWith('pass word')
    socket.write(Buffer.from([1, isKnown ? 0 : 1]))
    if (!isKnown) return void socket.end()
    const request = await next()
    // The host name follows the first five bytes, and the last two bytes are the port. This shows
    // that the client passes on the name rather than an address it has looked up itself.
    asked.push(`${request.subarray(5, -2).toString()}:${request.readUInt16BE(request.length - 2)}`)
    socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]))
    const far = connect(sitePort, '127.0.0.1')
    socket.pipe(far).pipe(socket)
    for (const end of [socket, far]) end.on('error', () => undefined)
  }).listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  onTestFinished(() => void proxy.close())
  return { asked, address: `127.0.0.1:${(proxy.address() as AddressInfo).port}` }
}

/**
 * Contains the password with a space, as the proxy should get it, not with the `%20` of the
 * proxy's address.
 */
const account = `Basic ${Buffer.from('me:pass word').toString('base64')}`

it('sends fetch requests through the proxy, except those to this machine', async () => {
  const { asked, own } = await startProxy()
  const before = getGlobalDispatcher()
  onTestFinished(() => setGlobalDispatcher(before))
  await followProxy()
  expect(await (await fetch('http://registry.example/')).text()).toBe('site')
  expect(await (await fetch(own)).text()).toBe('site')
  // `followProxy` reads the variables when it's called, so it has to run again after this change.
  vi.stubEnv('NO_PROXY', '*')
  await followProxy()
  expect(await (await fetch(own.replace('127.0.0.1', '0.0.0.0'))).text()).toBe('site')
  // The proxy saw one of the three requests, so the other two went directly to the site.
  expect(asked).toEqual([`registry.example:80 ${account}`])
})

it("sends requests of Node's own modules through the proxy, except to forbidden private addresses", async () => {
  const { asked } = await startProxy()
  // `options` can add a `lookup`, which the agent calls before it opens a tunnel.
  const ask = (address: string, options = {}) =>
    new Promise<string>((resolve, reject) => {
      get(address, { agent: httpAgentFor(address), ...options }, (response) => {
        text(response).then(resolve, reject)
      }).on('error', reject)
    })
  expect(await ask('http://registry.example/')).toBe('site')
  const answers =
    (error: Error): LookupFunction =>
    (_name, _options, done) =>
      done(error, [])
  // An error with a `code` means that the name can't be resolved here. The request continues,
  // because the proxy may know the name.
  const unknown = answers(Object.assign(new Error('Unknown here'), { code: 'ENOTFOUND' }))
  expect(await ask('http://registry.example/', { lookup: unknown })).toBe('site')
  // The agent gives up on a lookup error without a `code`, and passes it on before it contacts the
  // proxy.
  const refused = answers(new NotPublicError('Not a public address.'))
  await expect(ask('http://router.example/', { lookup: refused })).rejects.toThrow('Not a public address.')
  // Two entries for three requests: the refused one didn't get as far as the proxy.
  expect(asked).toHaveLength(2)
})

it("sends requests of fetch and of Node's own modules through a SOCKS proxy", async () => {
  const { own } = await startProxy()
  const { asked, address } = await startSocksProxy(Number(new URL(own).port))
  // `startProxy` has set this variable to the HTTP proxy. Only its site is needed here, so
  // `ALL_PROXY` has to decide.
  vi.stubEnv('HTTP_PROXY', '')
  vi.stubEnv('ALL_PROXY', `socks5h://me:pass%20word@${address}`)
  const before = getGlobalDispatcher()
  onTestFinished(() => setGlobalDispatcher(before))
  await followProxy()
  expect(await (await fetch('http://registry.example/')).text()).toBe('site')
  const ask = () =>
    new Promise<string>((resolve, reject) => {
      // Each call needs a new agent, because the agent keeps the proxy that was set when it was
      // created. The last call has to use the wrong password.
      const agent = httpAgentFor('http://push.example/')
      get('http://push.example/', { agent }, (response) => void text(response).then(resolve, reject)).on(
        'error',
        reject,
      )
    })
  expect(await ask()).toBe('site')
  expect(asked).toEqual(['registry.example:80', 'push.example:80'])
  vi.stubEnv('ALL_PROXY', `socks5://me:wrong@${address}`)
  await expect(ask()).rejects.toThrow(`The proxy ${address} refused the password.`)
})

it.each([
  ['https://a.example/', {}, 'none'],
  ['https://a.example/', { HTTP_PROXY: 'http://p:1' }, 'http://p:1/'],
  ['https://a.example/', { HTTP_PROXY: 'http://p:1', https_proxy: 'http://s:1' }, 'http://s:1/'],
  ['https://a.example/', { HTTP_PROXY: 'p.corp:1' }, 'http://p.corp:1/'],
  ['https://a.example/', { HTTP_PROXY: 'http://' }, 'none'],
  ['https://a.example/', { ALL_PROXY: 'socks5://me:5%off@s:1' }, 'socks5://me:5%25off@s:1'],
  ['https://a.example/', { HTTP_PROXY: 'http://p:1', all_proxy: 'socks://s:1/' }, 'socks5://s:1/'],
  ['http://a.example/', { https_proxy: 'http://s:1' }, 'none'],
  ['http://[::1]:8080/', { HTTP_PROXY: 'http://p:1' }, 'none'],
  ['http://git.corp/', { HTTP_PROXY: 'http://p:1', NO_PROXY: 'other, .corp' }, 'none'],
  ['http://git.corp/', { HTTP_PROXY: 'http://p:1', NO_PROXY: 'corp:8080' }, 'http://p:1/'],
  ['http://mycorp/', { HTTP_PROXY: 'http://p:1', NO_PROXY: 'corp' }, 'http://p:1/'],
  ['http://a.example/', { HTTP_PROXY: 'http://p:1', NO_PROXY: '*' }, 'none'],
])('chooses the proxy for %s from the environment variables %o: %s', (address, env, proxy) => {
  expect(proxyFor(address, env)?.href ?? 'none').toBe(proxy)
})
