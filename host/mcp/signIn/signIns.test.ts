/*
 * Tests logging in to MCP servers from the client's side, with a real host and a sign-in service
 * started for the tests. All tests share both, as well as the stored server `guarded`, so their
 * order matters: the first one logs out at the end, and the last one logs in again before it
 * deletes the server.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { McpServerOperationResult } from '../../../renderer/contracts/records/extensions/mcpSettings.ts'
import { startSignInServer } from '../../testing/startSignInServer.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'

let host: TestHost
let service: Awaited<ReturnType<typeof startSignInServer>>
const scope = { kind: 'global' }

const command = (body: object) => host.client.post('/api/settings/mcp-servers/command', { scope, ...body })

beforeAll(async () => {
  ;[host, service] = await Promise.all([startTestHost(), startSignInServer()])
  const transport = { type: 'http', url: service.url }
  await command({ kind: 'upsert', server: { id: 'guarded', name: 'guarded', transport } })
})
afterAll(async () => {
  service.close()
  await host.stop()
})

/**
 * `operation` is spread last, so a test can replace the default `serverId`, as the one for `away`
 * does.
 */
const operate = async (operation: object) =>
  (await host.client.post('/api/settings/mcp-servers/operation', {
    scope,
    serverId: 'guarded',
    ...operation,
  })) as McpServerOperationResult & { result: { status: string; [member: string]: unknown } }
const probe = async () => (await operate({ kind: 'probe' })).result

it('signs in to an MCP server, renews expired tokens, and signs out', async () => {
  expect(await probe()).toMatchObject({ status: 'auth-required', error: { authScheme: 'oauth' } })

  // Starts two logins to the same server, like a user who closes the first page and tries again.
  // Only the second is completed, but `complete` ends both as authorized, so waiting for `closed`
  // below must not hang or fail.
  const { result: closed } = await operate({ kind: 'oauth-begin' })
  const { result } = await operate({ kind: 'oauth-begin' })
  expect(result.status).toBe('redirect')
  // `fetch` follows the redirects to the host's own page, so `lastPage.url` is the address that a
  // user would copy, including the `state`.
  const lastPage = await fetch(String(result.authorizationUrl))
  expect(await lastPage.text()).toContain('You are signed in')
  // The browser has already completed the login, but the user still pastes the address of the last page.
  const completed = { kind: 'oauth-complete', flowId: result.flowId, callbackUrl: lastPage.url }
  expect((await operate(completed)).result).toEqual({ status: 'authorized' })
  const earlier = await host.callAsWindow('waitMcpServerOauth', { flowId: closed.flowId })
  expect(earlier).toEqual({ status: 'authorized' })
  expect(await operate({ kind: 'oauth-status' })).toMatchObject({ authenticatedServerIds: ['guarded'] })
  expect(await probe()).toMatchObject({ status: 'available', tools: ['whisper'] })

  service.expireTokens()
  expect(await probe()).toMatchObject({ status: 'available' })

  // The restarted host has no flows in memory, so this renewal has to work from the stored login
  // alone.
  await host.restart()
  service.expireTokens()
  expect(await probe()).toMatchObject({ status: 'available' })

  service.endSignIns()
  expect(await probe()).toMatchObject({ status: 'auth-required' })
  expect(await operate({ kind: 'oauth-status' })).toMatchObject({ authenticatedServerIds: [] })

  await operate({ kind: 'oauth-clear' })
  expect(await probe()).toMatchObject({ status: 'auth-required' })
})

it("names the address that can't be reached when the user signs in to an MCP server", async () => {
  // Nothing may listen on this port. The first request of `begin` then fails, and `fetchOrSay`
  // puts the host and port into the message.
  const transport = { type: 'http', url: 'http://127.0.0.1:9/mcp' }
  const server = { id: 'away', name: 'away', timeoutMs: 5000, transport }
  await host.client.post('/api/settings/mcp-servers/command', {
    kind: 'upsert',
    scope: { kind: 'global' },
    server,
  })
  const { result } = await operate({ kind: 'oauth-begin', serverId: 'away' })
  expect(result).toEqual({ status: 'error', message: '127.0.0.1:9 could not be reached.' })
})

it('forgets the sign-in to a server that was deleted', async () => {
  // This gives an address to open only because the first test logged out. With a login that can be
  // renewed, `begin` returns `authorized` without one.
  const { result } = await operate({ kind: 'oauth-begin' })
  await fetch(String(result.authorizationUrl))
  const status = () => host.callAsWindow('getMcpOauthStatus', {})
  expect(await status()).toEqual({ authenticatedUrls: [service.url] })
  await command({ kind: 'remove', serverId: 'guarded' })
  await host.restart()
  expect(await status()).toEqual({ authenticatedUrls: [] })
})
