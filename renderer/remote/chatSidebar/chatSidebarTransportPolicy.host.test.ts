/*
 * Runs the side panel's transport policy against two real hosts, while a stubbed
 * `chrome.runtime.sendMessage` plays the browser extension. Tests steer the policy through
 * `connection`, which it reads again before each request and socket, so changing that variable
 * midway acts like the extension changing its mind. `pair` takes the normal route: authorize,
 * spend the pairing credential, then build a client with the issued token.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import { chatSidebarTransportPolicy as policy } from './chatSidebarTransportPolicy.ts'

const refused = { status: 0, code: 'network' }
/**
 * The second host is running too, so a refusal to contact it comes from the policy and not from
 * the network.
 */
let hosts: [TestHost, TestHost]
/** The connection that the browser extension confirms, or null if it refuses. */
let connection: object | null
const sendMessage = vi.fn(async () => connection)

beforeAll(async () => {
  hosts = [await startTestHost(), await startTestHost()]
  vi.stubGlobal('chrome', { runtime: { sendMessage } })
  vi.stubGlobal('WebSocket', WebSocket)
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await Promise.all(hosts.map((host) => host.stop()))
})
beforeEach(() => {
  connection = { version: 1, session: 'a'.repeat(64), endpoint: `${hosts[0].address}/` }
})

async function pair() {
  const [{ address: endpoint, pairingLink }] = hosts
  const pairingUrl = pairingLink()
  // Has to come first, because a client is bound to the grant that exists when it is created.
  await policy.authorize({ endpoint, pairingUrl })
  const credential = new URLSearchParams(new URL(pairingUrl).hash.slice(1)).get('token')!
  const { accessToken } = await policy.client(endpoint).exchangePairingCredential({ credential })
  return { endpoint, credential, accessToken, client: policy.client(endpoint, accessToken) }
}

it('connects only to the host that the browser extension names', async () => {
  const { endpoint, credential, accessToken, client } = await pair()
  expect((await client.snapshot()).projects).toHaveLength(1)
  expect(policy.isAuthorized(endpoint, accessToken)).toBe(true)
  // The first exchange emptied the grant's credential, so a second one is refused before it
  // reaches the host.
  await expect(policy.client(endpoint).exchangePairingCredential({ credential })).rejects.toMatchObject(
    refused,
  )
  await expect(policy.client(hosts[1].address, accessToken).snapshot()).rejects.toMatchObject(refused)
  await expect(policy.client(endpoint, hosts[0].client.accessToken).snapshot()).rejects.toMatchObject(refused)

  // The policy notes the ticket as it passes through the response, and opens a socket only for a
  // noted one.
  const url = client.websocketUrl(await client.websocketTicket())
  const socket = await policy.socket(url)
  await new Promise((resolve) => socket.addEventListener('open', resolve))
  await expect(policy.socket(url)).rejects.toMatchObject(refused)

  const retired = vi.fn()
  const stop = policy.onRetire(retired)
  const closed = new Promise((resolve) => socket.addEventListener('close', resolve))
  // Only the session differs. The next request notices it, ends the grant and closes the open
  // socket.
  connection = { ...connection, session: 'b'.repeat(64) }
  await expect(client.snapshot()).rejects.toMatchObject(refused)
  await closed
  expect(retired).toHaveBeenCalledOnce()
  stop()
})

// The first three answers fail the descriptor's schema, the others the check for a plain loopback
// address.
it.each([
  ['no extension', null],
  ['another version', { version: 2 }],
  ['a session id in upper case', { session: 'A'.repeat(64) }],
  ['a host on another machine', { endpoint: 'http://192.168.1.9:4780/' }],
  ['an address with a path', { endpoint: 'http://127.0.0.1:4780/other' }],
  ['an address with a user name', { endpoint: 'http://me@127.0.0.1:4780/' }],
])('blocks all requests if the extension is missing or its answer is invalid: %s', async (_name, patch) => {
  connection = patch && { ...connection, ...patch }
  await expect(pair()).rejects.toMatchObject(refused)
  // Authorizing drops any earlier grant before it asks the extension, so a refusal leaves none.
  expect(await policy.isCurrent()).toBe(false)
})
