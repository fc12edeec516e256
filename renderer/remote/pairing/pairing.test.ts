import { describe, expect, it } from 'vitest'
import { PairingDuplicateTracker } from './PairingDuplicateTracker.ts'
import {
  beginPairingIntent,
  isLoopbackPairingUrl,
  pairingIntentContext,
  pairingIntentTransition,
  resetPairingIntent,
  type PairingIntentContext,
  type PairingIntentState,
} from './pairingIntent.ts'
import {
  movePairingLink,
  normalizePairingEndpoint,
  pairingFingerprint,
  parsePairingLink,
  splitPairingToken,
} from './pairingLink.ts'

describe('a pairing link', () => {
  it('carries a token, and may name another host and its certificate', () => {
    expect(parsePairingLink(' http://127.0.0.1:4100/#token=a%2Fb ')).toMatchObject({ token: 'a/b' })
    const link = 'https://page/#token=x&host=https%3A%2F%2Fdesk%3A1&cert=AB'
    expect(parsePairingLink(link)).toMatchObject({ token: 'x', host: 'https://desk:1' })
    expect(splitPairingToken(link)).toEqual({ credential: 'x', certFingerprint: 'AB' })
    expect(splitPairingToken(' x ')).toEqual({ credential: 'x' })
    expect(movePairingLink(link, '10.0.0.2:99')).toBe(`http://10.0.0.2:99/${new URL(link).hash}`)
  })

  it.each([
    'desk.local:4100/#token=a-b_c',
    '  http://desk.local:4100/#to\nken=a-b_c. ',
    '<http://desk.local:4100/#token=a-b_c>',
    'Open this on your phone: http://desk.local:4100/#token=a-b_c',
  ])('is accepted as it was copied: %s', (text) => {
    expect(parsePairingLink(text)).toMatchObject({ token: 'a-b_c', url: { host: 'desk.local:4100' } })
    expect(splitPairingToken(text)).toEqual({ credential: 'a-b_c' })
  })

  it.each(['https://page/#tab=1', 'https://page/?token=a', 'javascript:alert(1)#token=a', 'token=a', ''])(
    'is not recognised in "%s"',
    (text) => expect(parsePairingLink(text)).toBeUndefined(),
  )
})

it.each([
  ['http://Desk:4100/thread/1#token=a', 'http://desk:4100'],
  ['192.168.1.5:4100', 'http://192.168.1.5:4100'],
  ['desk.local:4100', 'http://desk.local:4100'],
  ['[::1]:4100', 'http://[::1]:4100'],
  ['quorvane.example.com', 'https://quorvane.example.com'],
])('normalises the host address %s to %s', (typed, endpoint) =>
  expect(normalizePairingEndpoint(typed)).toBe(endpoint),
)

it.each(['', 'a b', 'ftp://desk', 'javascript:alert(1)'])('refuses "%s" as an address', (typed) =>
  expect(() => normalizePairingEndpoint(typed)).toThrow(),
)

it.each(['http://localhost:1', 'http://a.localhost', 'http://[::1]:1'])('counts %s as this machine', (url) =>
  expect(isLoopbackPairingUrl(url)).toBe(true),
)

it.each([
  ['another loopback address', 'http://127.0.0.2'],
  ['a domain that starts with the local address', 'http://127.0.0.1.example.com'],
  ['an address without a scheme', 'localhost'],
])('does not count %s as this machine: %s', (_case, url) => expect(isLoopbackPairingUrl(url)).toBe(false))

describe('a pairing link that the app has found', () => {
  const seen = (context: Partial<PairingIntentContext>, external = true, endpoint = 'http://localhost:1') =>
    pairingIntentTransition(
      'idle',
      { type: 'candidateSeen', external },
      { ...pairingIntentContext(endpoint, 'secret'), ...context },
    )
  const fingerprint = pairingFingerprint('http://localhost:1', 'secret')
  const inFlight = new PairingDuplicateTracker()
  inFlight.markInFlight(fingerprint)
  const succeeded = new PairingDuplicateTracker()
  succeeded.markSucceeded(fingerprint)

  it.each([
    ['from this machine', seen({}), 'beginPair'],
    ['while another host is paired', seen({ hasExistingPair: true }), 'storePending'],
    ['from another machine', seen({}, true, 'http://10.0.0.2'), 'storePending'],
    ['from another machine, typed by the user', seen({}, false, 'http://10.0.0.2'), 'beginPair'],
    ['already being paired', seen({ tracker: inFlight }), 'ignore'],
    ['just paired', seen({ tracker: succeeded }), 'ignore'],
    ['used before', seen({ consumedFingerprints: new Set([fingerprint]) }), 'ignore'],
    ['without an address', seen({}, true, ''), 'ignore'],
  ])('%s leads to $2', (_name, { effect }, expected) => expect(effect).toBe(expected))

  it('waits while another link is being paired', () => {
    const begin = (state: PairingIntentState) => beginPairingIntent(state, 'http://desk', 'secret')
    expect(begin('idle')).toEqual({ state: 'pairInFlight', began: true })
    expect(begin('pairInFlight')).toEqual({ state: 'pairInFlight', began: false })
    expect(resetPairingIntent('pairInFlight', 'http://desk', 'secret')).toBe('pairInFlight')
    expect(resetPairingIntent('paired', 'http://desk', 'secret')).toBe('idle')
  })
})
