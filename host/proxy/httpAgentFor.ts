import http, { type Agent, type ClientRequestArgs } from 'node:http'
import https from 'node:https'
import type { Duplex } from 'node:stream'
import { connect, type ConnectionOptions } from 'node:tls'
import { proxyFor } from './proxyFor.ts'
import { openSocksTunnel } from './socksTunnel.ts'

type Connected = (error: Error | null, socket?: Duplex) => void

/**
 * Returns an HTTP agent that sends requests of Node's `http` and `https` modules through the user's proxy,
 * because `followProxy` only affects `fetch`. Returns false for a direct connection. In both cases, each
 * request gets a new connection.
 */
export function httpAgentFor(address: string | URL): Agent | false {
  const proxy = proxyFor(address)
  if (!proxy) return false
  const { hostname, port, protocol } = new URL(address)
  const isSecure = protocol === 'https:'
  const agent = new (isSecure ? https : http).Agent({ keepAlive: false })
  const to = `${hostname}:${port || (isSecure ? 443 : 80)}`
  return Object.assign(agent, {
    createConnection(options: ClientRequestArgs & ConnectionOptions, connected: Connected) {
      const go = () =>
        openTunnel(proxy, to, (error, socket) => {
          if (!socket || !isSecure) return connected(error, socket)
          const servername = /^[\d.]+$|^\[/.test(hostname) ? '' : hostname
          connected(null, connect({ ...(options.ca && { ca: options.ca }), socket, servername }))
        })
      if (!options.lookup) return go()
      // Fail if `lookup` forbids the address. If it just can't resolve the name, continue, because the proxy
      // may be able to.
      options.lookup(hostname, { all: true }, (error) => {
        if (error && !error.code) connected(error)
        else go()
      })
    },
  })
}

function openTunnel(proxy: URL, to: string, connected: Connected): void {
  if (proxy.protocol === 'socks5:') {
    const [, hostname = '', port] = /^\[?(.*?)\]?:(\d+)$/.exec(to) ?? []
    openSocksTunnel(proxy, hostname, Number(port)).then((socket) => connected(null, socket), connected)
    return
  }
  const { username, password } = proxy
  const account = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`
  const headers = {
    host: to,
    ...(username && { 'proxy-authorization': `Basic ${Buffer.from(account).toString('base64')}` }),
  }
  const { request } = proxy.protocol === 'https:' ? https : http
  const where = { host: proxy.hostname.replace(/^\[|\]$/g, ''), port: proxy.port || undefined }
  request({ ...where, method: 'CONNECT', path: to, headers, agent: false })
    .once('connect', ({ statusCode }, socket) => {
      if (statusCode === 200) return connected(null, socket)
      socket.destroy()
      connected(new Error(`The proxy ${proxy.host} answered with status ${statusCode}.`))
    })
    .once('response', (response) => {
      response.destroy()
      connected(new Error(`The proxy ${proxy.host} answered with status ${response.statusCode}.`))
    })
    .once('error', connected)
    .end()
}
