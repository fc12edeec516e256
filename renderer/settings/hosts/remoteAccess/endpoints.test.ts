/*
 * Checks how a ready host's addresses are collected, ranked and turned into pairing links. Each
 * table row patches the shared base, lists its endpoints and passes that result on to the choice,
 * so both steps run on the same data. The second test follows the token and the certificate part
 * of the pairing link into links for other addresses.
 */
import { expect, it } from 'vitest'
import { chooseEndpoint, listEndpoints, pairingAt, type ReadyAccess } from './endpoints.ts'

/**
 * localHttpBaseUrl differs from httpBaseUrl only by a trailing slash. The first row therefore gets
 * no public address only if both are normalized before they are compared.
 */
const base: ReadyAccess = {
  status: 'ready',
  httpBaseUrl: 'http://127.0.0.1:4780',
  localHttpBaseUrl: 'http://127.0.0.1:4780/',
  wsBaseUrl: 'ws://127.0.0.1:4780',
  pairingUrl: 'https://192.168.1.5:4781/#token=secret&cert=abc',
  pairingExpiresAt: '2026-01-01T00:00:00.000Z',
  pairingRole: 'operator',
  sessions: [],
}
const lan = 'https://192.168.1.5:4781'
const tailnet = 'https://100.100.1.1:4781'
const served = 'https://desk.tail.ts.net'

it.each([
  ['only its local address', {}, { local: 'http://127.0.0.1:4780' }, 'local'],
  ['its network address instead of the local one', { lanHttpBaseUrl: lan }, { lan }, 'lan'],
  [
    'the address that Tailscale serves',
    { lanHttpBaseUrl: lan, tailnetHttpBaseUrl: tailnet, tailscaleHttpBaseUrl: served, httpBaseUrl: served },
    { lan, tailscale: served },
    'tailscale',
  ],
  [
    'a public address that the user has set',
    { loopbackHttpBaseUrl: 'http://127.0.0.1:4780', lanHttpBaseUrl: lan, httpBaseUrl: 'https://me.example/' },
    { local: 'http://127.0.0.1:4780', lan, public: 'https://me.example' },
    'public',
  ],
] as const)('a host offers %s for pairing', (_name, patch, expected, first) => {
  const endpoints = listEndpoints({ ...base, ...patch })
  // toEqual ignores keys whose value is undefined, so a row lists only the addresses that should
  // exist.
  expect(endpoints).toEqual(expected)
  expect(chooseEndpoint(endpoints, undefined)).toBe(first)
  // The chosen address no longer exists.
  expect(chooseEndpoint({ ...endpoints, lan: undefined, local: 'x' }, 'lan')).not.toBe('lan')
})

it("includes the certificate in a pairing link only for the host's own addresses", () => {
  const info = { ...base, lanHttpBaseUrl: lan }
  expect(pairingAt(info, lan).link).toBe(`${lan}/#token=secret&cert=abc`)
  expect(pairingAt(info, 'https://me.example/')).toEqual({
    address: 'https://me.example',
    link: 'https://me.example/#token=secret',
    credential: 'secret',
    browserLink: 'https://me.example/#token=secret',
  })
  // Without a token there is no credential, so browserLink falls back to the moved pairing link,
  // which keeps its other=1.
  expect(pairingAt({ ...base, pairingUrl: `${lan}/#other=1` }, lan)).toMatchObject({
    credential: undefined,
    browserLink: `${lan}/#other=1`,
  })
})
