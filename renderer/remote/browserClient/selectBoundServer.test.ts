/*
 * Tests which host a page picks. `choose` builds a state from the ids of the online hosts, the
 * user's choice and the server list, and returns the id of the selected host. Besides that state,
 * the selection depends on the page's origin, the stored binding record and the shared
 * `boundServerChoice`, all of which are reset before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import type { RemoteServer, RemoteServersState, RemoteServerStatus } from '../servers/types.ts'
import { boundServerChoice, writeBindingRecord } from './boundServerChoice.ts'
import { selectBrowserBridgeClientServer } from './selectBoundServer.ts'

const host = (desktopId: string, accessToken = 'token'): RemoteServer => ({
  desktopId,
  label: desktopId,
  endpoint: `https://${desktopId}`,
  accessToken,
  scopes: [],
})

interface Choice {
  online?: string[]
  chosen?: string
  servers?: RemoteServer[]
}
function choose({ online = [], chosen, servers = [host('a'), host('b'), host('c')] }: Choice) {
  const runtime = Object.fromEntries(
    online.map((id) => [id, { status: 'online' as RemoteServerStatus, projects: [], threads: [] }]),
  )
  const state = { servers, runtime, chosenDesktopId: chosen ?? null }
  return selectBrowserBridgeClientServer(state as unknown as RemoteServersState)?.desktopId
}

beforeEach(() => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  // Matches no host, so the rule about the page's own address has no effect unless a test sets
  // another origin.
  vi.stubGlobal('location', { origin: 'https://elsewhere' })
  Object.assign(boundServerChoice, { connectionKey: undefined, hasBeenOnline: false })
})

// In the fourth case `a` is online but has an empty token. It is filtered out first, so `b` wins
// although it is offline.
it.each<[string, Choice, string | undefined]>([
  ['the first one', {}, 'a'],
  ['one that is online', { online: ['c'] }, 'c'],
  ['the one that the user chose', { online: ['c'], chosen: 'b' }, 'b'],
  ['one that it has a token for', { servers: [host('a', ''), host('b')], online: ['a'] }, 'b'],
  ['none if there is no host', { servers: [] }, undefined],
])('a new page chooses a host: %s', (_name, choice, expected) => expect(choose(choice)).toBe(expected))

it('a page prefers the host that it was loaded from', () => {
  vi.stubGlobal('location', { origin: 'https://b' })
  expect(choose({ online: ['c'] })).toBe('b')
})

it('a page uses the newest host at its own address, not a former one', () => {
  vi.stubGlobal('location', { origin: 'https://a' })
  // `hasBeenOnline` stays false. The former host `a` is found as the candidate but isn't online,
  // so the default is used: the last server with the page's address.
  Object.assign(boundServerChoice, { connectionKey: 'a' })
  const servers = [host('a'), { ...host('set up anew'), endpoint: 'https://a' }]
  expect(choose({ servers, online: ['set up anew'] })).toBe('set up anew')
})

it('a reloaded page returns to its last host if that is online', () => {
  writeBindingRecord({ connectionKey: 'b', desktopId: 'b', endpoint: 'https://b' })
  // Without the record, `a` would win here as the first host that is online. In the next line `b`
  // is offline, so the record doesn't count.
  expect(choose({ online: ['a', 'b'] })).toBe('b')
  expect(choose({ online: ['a'] })).toBe('a')
})

it('a page keeps a host that goes offline, until the user chooses another', () => {
  Object.assign(boundServerChoice, { connectionKey: 'b', hasBeenOnline: true })
  expect(choose({ online: ['a'] })).toBe('b')
  // The user's choice is returned before the binding is looked at, even though `c` is offline.
  expect(choose({ online: ['a'], chosen: 'c' })).toBe('c')
})
