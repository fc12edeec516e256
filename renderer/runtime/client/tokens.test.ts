/*
 * Runs `HostSession` against test hosts that record their requests, covering token refreshes,
 * discovery, pairing with certificates, and image tickets. The refresh tests start with the token
 * `old`, which the host refuses, and let the client obtain another through a lifecycle object from
 * `ownerOf`. They check the client's answer as well as the recorded requests, because a needless
 * or missing request is often the actual failure. Exchanges in progress are shared across the
 * module by endpoint and refresh token, so separate clients can affect each other.
 */
import { expect, test, vi } from 'vitest'
import type { TokenGrant } from '../../contracts/records/hosts/tokenGrant.ts'
import { AUTHORITY_HEADER, isRefusedRefreshGrant, RemoteRequestError } from './errors.ts'
import { startTestHost, routes, type TestHandler } from './testHost.ts'
import type { TokenLifecycle } from './tokenRefresh.ts'
import { HostSession } from './tokens.ts'

/**
 * In upper case on purpose of comparison: the pairing test expects `ab:cd` back.
 */
const fingerprint = 'AB:CD'
/**
 * The version has to equal `PROTOCOL_VERSION`, or discovery fails with a 409. The scopes are
 * unsorted and include an unknown one, which the discovery test expects to be sorted and dropped.
 */
const discovery = {
  protocolVersion: 15,
  desktopId: 'd1',
  label: 'My machine',
  appVersion: '1.0.0',
  auth: { scopes: ['terminal:read', 'future:scope', 'session:read'] },
}
const grant: TokenGrant = { accessToken: 'new', expiresAt: '2030-01-01T00:00:00.000Z', refreshToken: 'r2' }
/**
 * Has the host's own error format, with a code. The tests of other programs and proxies use
 * answers without it.
 */
const unauthorized = { status: 401, json: { error: { code: 'unauthorized', message: 'Pair first.' } } }

/** Accepts only the token `new`. */
const guarded: TestHandler = ({ headers }) =>
  headers.authorization === 'Bearer new' ? { json: 'welcome' } : unauthorized

/**
 * The getters read `tokens` on every call, so a test can change the token during a request. There
 * is no `runExclusive`, which leaves the sharing of refreshes to the client code itself.
 */
function ownerOf(tokens: { access: string; refresh: string | null }) {
  return {
    accessToken: () => tokens.access,
    refreshToken: () => tokens.refresh,
    onTokensRefreshed: vi.fn<NonNullable<TokenLifecycle['onTokensRefreshed']>>((refreshed) => {
      // The refresh token is left as it was, even though the grant contains `r2`.
      tokens.access = refreshed.accessToken
    }),
    onUnauthorized: vi.fn<NonNullable<TokenLifecycle['onUnauthorized']>>(),
  }
}

test('requests refused at the same time share one token refresh', async () => {
  const host = await startTestHost(routes({ 'POST /oauth/token': { json: grant }, 'GET /api/a': guarded }))
  const tokenLifecycle = ownerOf({ access: 'old', refresh: 'r1' })
  // Different parts of a window may each have their own client.
  const clients = [1, 2].map(() => new HostSession(host.endpoint, null, null, { tokenLifecycle }))
  // All four requests start with `old` before any refresh has finished.
  const answers = clients.flatMap((client) => [client.requestJson('/api/a'), client.requestJson('/api/a')])
  expect(await Promise.all(answers)).toEqual(['welcome', 'welcome', 'welcome', 'welcome'])
  // An array in `toMatchObject` must also match in length, so a second exchange would fail here.
  expect(host.requests.filter(({ line }) => line === 'POST /oauth/token')).toMatchObject([
    { body: { grantType: 'refresh_token', refreshToken: 'r1' } },
  ])
  // The number of calls is left open, because every refresh that waits for a shared exchange
  // reports its tokens to the lifecycle.
  expect(tokenLifecycle.onTokensRefreshed).toHaveBeenCalledWith({
    accessToken: 'new',
    accessTokenExpiresAt: grant.expiresAt,
    refreshToken: 'r2',
  })
})

test('a token that another client refreshed meanwhile is used without another refresh', async () => {
  const tokens = { access: 'old', refresh: 'r1' }
  // The token changes after the request with `old` was sent but before its refusal, as if another
  // window had refreshed it. The repeated request then carries `new`.
  const host = await startTestHost((request, response) => {
    tokens.access = 'new'
    return guarded(request, response)
  })
  const client = new HostSession(host.endpoint, null, null, { tokenLifecycle: ownerOf(tokens) })
  expect(await client.requestJson('/api/a')).toBe('welcome')
  // Two requests for the resource and none to `/oauth/token`.
  expect(host.requests.map(({ line }) => line)).toEqual(['GET /api/a', 'GET /api/a'])
})

// The columns are the case, the refresh token, the answer to the refresh, the number of requests
// and whether the refresh counts as refused. A refused refresh makes 2 requests: the original and
// the refresh. A worthless token adds a repetition, which makes 3. Without a refresh token there
// is just the original.
test.each([
  ['the refresh is refused', 'r1', unauthorized, 2, true],
  ['the new token is refused too', 'r1', { json: { ...grant, accessToken: 'worthless' } }, 3, false],
  ['there is no refresh token', null, {}, 1, false],
])('the client reports that its session ended when %s', async (_name, refresh, answer, requests, refused) => {
  const host = await startTestHost(routes({ 'POST /oauth/token': answer, 'GET /api/a': guarded }))
  const tokenLifecycle = ownerOf({ access: 'old', refresh })
  const client = new HostSession(host.endpoint, null, null, { tokenLifecycle })
  await expect(client.requestJson('/api/a')).rejects.toMatchObject({ status: 401, message: 'Pair first.' })
  expect(host.requests).toHaveLength(requests)
  expect(tokenLifecycle.onUnauthorized).toHaveBeenCalledOnce()
  // Only in the first case did the refresh itself fail. In the others the callback has no refused
  // grant to report, though the session has ended all the same.
  expect(isRefusedRefreshGrant(tokenLifecycle.onUnauthorized.mock.calls[0]?.[0])).toBe(refused)
})

test('a token refresh that never reached the host is a connection error, not the end of the session', async () => {
  const host = await startTestHost((request, response) => {
    if (request.line !== 'POST /oauth/token') return unauthorized
    // Cuts the connection without an HTTP answer, which the client reports as status 0.
    response.destroy()
  })
  const tokenLifecycle = ownerOf({ access: 'old', refresh: 'r1' })
  const client = new HostSession(host.endpoint, null, null, { tokenLifecycle })
  const change = client.requestJson('/api/a', { method: 'POST', mutation: true })
  // The host had already refused the change with a 401, so it can't have been applied, although
  // the connection broke later, during the refresh.
  await expect(change).rejects.toMatchObject({ status: 0, requestMayHaveCommitted: false })
  expect(isRefusedRefreshGrant(tokenLifecycle.onUnauthorized.mock.calls[0]?.[0])).toBe(false)
})

test.each([
  ['another program at its address', { status: 401, json: { error: 'Log in first.' } }],
  ['a proxy', { status: 403, text: '<html>Blocked</html>', headers: { 'content-type': 'text/html' } }],
])('the pairing is kept when %s refuses a token refresh in place of the host', async (_who, answer) => {
  // The bare 401 for the resource is what triggers the refresh.
  const host = await startTestHost(routes({ 'POST /oauth/token': answer, 'GET /api/a': { status: 401 } }))
  const tokenLifecycle = ownerOf({ access: 'old', refresh: 'r1' })
  const client = new HostSession(host.endpoint, null, null, { tokenLifecycle })
  await expect(client.requestJson('/api/a')).rejects.toMatchObject({ status: 401 })
  const [failure] = tokenLifecycle.onUnauthorized.mock.calls[0]!
  // In the proxy case, the 403 shows that the callback receives the error of the refresh and not
  // the 401 of the resource.
  expect(failure).toMatchObject({ status: answer.status })
  expect(isRefusedRefreshGrant(failure)).toBe(false)
})

test("a refresh that a parent host refused doesn't invalidate the refresh token", () => {
  // Both errors have the same status and code, so the authority header alone decides the result.
  const refusal = (responseEvidence?: Record<string, string>) =>
    new RemoteRequestError('Pair first.', 401, 'unauthorized', { responseEvidence })
  expect(isRefusedRefreshGrant(refusal())).toBe(true)
  expect(isRefusedRefreshGrant(refusal({ [AUTHORITY_HEADER]: 'parent' }))).toBe(false)
})

test("a host is asked to describe itself at the former path only if it doesn't know the new one", async () => {
  // Answers at the former path alone. `environment` moves on to it only after a 404 from the
  // current one.
  const former = await startTestHost(
    routes({ 'GET /.well-known/embervale/environment': { json: discovery } }),
  )
  expect(await new HostSession(former.endpoint).environment()).toMatchObject({
    desktopId: 'd1',
    auth: { scopes: ['session:read', 'terminal:read'] },
  })
  const broken = await startTestHost(() => ({ status: 500 }))
  await expect(new HostSession(broken.endpoint).environment()).rejects.toMatchObject({ status: 500 })
  // A second request would mean that a 500 had also led to the former path.
  expect(broken.requests).toHaveLength(1)
})

// The app's version is 15, so 14 is older and 16 newer. The string `'15'` isn't an integer and is
// treated as an unknown version, which gives the general message about updating both.
test.each([
  [14, /has an older version/],
  [16, /has a newer version/],
  ['15', /same version/],
])('a host with protocol %s is rejected with the message %s', async (protocolVersion, message) => {
  const host = await startTestHost(() => ({ json: { ...discovery, protocolVersion } }))
  await expect(new HostSession(host.endpoint).environment()).rejects.toMatchObject({
    status: 409,
    code: 'protocol_version_mismatch',
    message: expect.stringMatching(message),
  })
})

test('pairing trusts the first certificate when the link names none', async () => {
  const host = await startTestHost(routes({ 'POST /oauth/token': { json: grant } }))
  const onCertFingerprintValidated = vi.fn()
  const client = new HostSession(host.endpoint, null, null, {
    // Neither the options nor the pairing request contains a fingerprint, so the probed one is
    // pinned once the host has granted the tokens.
    certFingerprintProbe: async () => fingerprint,
    onCertFingerprintValidated,
  })
  await client.exchangePairingCredential({ credential: 'once' })
  expect(client.pinnedCertFingerprint).toBe('ab:cd')
  expect(onCertFingerprintValidated).toHaveBeenCalledExactlyOnceWith('ab:cd')
})

test("the pairing credential isn't sent to a host with another certificate", async () => {
  const host = await startTestHost(() => ({ json: grant }))
  const client = new HostSession(host.endpoint, null, null, { certFingerprintProbe: async () => fingerprint })
  // The link names `ff:ff`, but the host serves `AB:CD`. The comparison has to come before the
  // token request, since the credential can be used once.
  const pairing = client.exchangePairingCredential({ credential: 'once', certFingerprint: 'ff:ff' })
  await expect(pairing).rejects.toMatchObject({ code: 'certificate_fingerprint_mismatch', status: 502 })
  expect(host.requests).toHaveLength(0)
})

test("no token is sent to a host whose certificate can't be read", async () => {
  // The first probe finds no certificate and the second finds the expected one. Any further probe
  // gives null again.
  const served: (string | null)[] = [null, fingerprint]
  const fetchImpl = vi.fn(async () => Response.json('welcome'))
  const client = new HostSession('https://host.test', 'secret', fetchImpl, {
    certFingerprint: fingerprint,
    certFingerprintProbe: async () => served.shift() ?? null,
  })
  await expect(client.requestJson('/api/a')).rejects.toMatchObject({ status: 0, requestPhase: 'presend' })
  expect(fetchImpl).not.toHaveBeenCalled()
  // The host is back. Its certificate is probed once more, and then cached.
  expect(await client.requestJson('/api/a')).toBe('welcome')
  // Succeeds because the certificate is cached: the list is empty by now, so another probe would
  // return null and block the request.
  expect(await client.requestJson('/api/a')).toBe('welcome')
})

test('an image URL is empty until its ticket arrives, and again when the ticket is about to expire', async () => {
  // Fakes the date alone, so that the network and the polling keep their real timers. The date
  // stands still until the test moves it.
  vi.useFakeTimers({ toFake: ['Date'] })
  const host = await startTestHost(() => ({ json: { ticket: 't1' } }))
  const client = new HostSession(host.endpoint, 'token')
  // The first call also starts the request for the ticket in the background.
  expect(client.localImageUrl('/a b.png')).toBe('')
  await expect
    .poll(() => client.localImageUrl('/a b.png'))
    .toBe(`${host.endpoint}/api/files/image?path=%2Fa+b.png&ticket=t1`)
  // The repeated polling didn't ask for further tickets.
  expect(host.requests).toHaveLength(1)
  // The ticket is now 56 seconds old and is no longer handed out.
  vi.setSystemTime(Date.now() + 56_000)
  expect(client.localImageUrl('/a b.png')).toBe('')
  vi.useRealTimers()
})

test('a host that does not support image tickets is asked for one only once', async () => {
  const host = await startTestHost(() => ({ status: 404 }))
  const onRequestError = vi.fn()
  const client = new HostSession(host.endpoint, 'token', null, { onRequestError })
  client.localImageUrl('/a.png')
  await vi.waitFor(() => expect(onRequestError).toHaveBeenCalledOnce())
  // Lets the code that follows the error report finish before the next image is requested.
  await new Promise((resolve) => setTimeout(resolve))
  // A different image, so the refusal must be remembered for the whole host and not just for one
  // path.
  client.localImageUrl('/b.png')
  // Gives an unwanted second request time to arrive. Without the pause, the count could be checked
  // too early.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(host.requests).toHaveLength(1)
})
