/*
 * Runs the push module against a real HTTPS server on this machine, which decrypts each message as
 * a browser would and records it in `received`. The first test is one long sequence: it publishes
 * notices on the event hub and follows the number of recorded messages, so its steps depend on
 * each other's order. It changes `status` to make the server accept a message, fail or report a
 * device as gone. The remaining tests check which push addresses and IP addresses the host
 * accepts.
 */
import { createECDH, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import ece from 'http_ece'
import { generate } from 'selfsigned'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { createEventHub } from '../events/eventHub.ts'
import { createHostSignals } from '../hostSignals.ts'
import type { HostContext } from '../hostContext.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { createSessions } from '../http/sessions.ts'
import { openSecretStore } from '../secrets/secretStore.ts'
import { createSettingsStore } from '../settings/settingsStore.ts'
import { createCatalog } from '../store/catalog.ts'
import { readHostValue } from '../store/hostValues.ts'
import { openStore } from '../store/openStore.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { createPushModule } from './pushModule.ts'
import { addressCheckFor } from './sendPush.ts'

/** The key pair with which the simulated browser decrypts its push messages. */
const receiver = createECDH('prime256v1')
receiver.generateKeys()
/**
 * The sender encrypts with this secret and the receiver's public key, both of which
 * `subscriptionAt` hands out. The server needs the same pair to decrypt.
 */
const auth = randomBytes(16).toString('base64url')
const received: { path: string; message: unknown }[] = []
/**
 * The server reads this for each answer, so a change applies from the next message on.
 */
let status = 201
let service: ReturnType<typeof createServer>
let ca: string

beforeAll(async () => {
  const made = await generate([{ name: 'commonName', value: 'localhost' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 2, value: 'localhost' }] }],
  })
  ca = made.cert
  // A message over 4096 bytes is refused before it is recorded, so a test that waits for it fails.
  // The others are recorded before the answer is written, so failed attempts count too.
  service = createServer({ key: made.private, cert: made.cert }, async (request, response) => {
    const sent = await buffer(request)
    if (sent.length > 4096) return void response.writeHead(413).end()
    const body = ece.decrypt(sent, {
      version: 'aes128gcm',
      privateKey: receiver,
      authSecret: auth,
    })
    received.push({ path: request.url!, message: JSON.parse(body.toString('utf8')) })
    response.writeHead(status).end()
  })
  // Port 0 lets the system choose a free port, which the test reads from `service.address()`
  // later.
  await new Promise<void>((resolve) => service.listen(0, resolve))
})
afterAll(() => void service.close())

/**
 * The `deviceId` is the same for every subscription, so only the session and the endpoint tell two
 * devices apart.
 */
const subscriptionAt = (endpoint: string) => ({
  deviceId: 'phone',
  platform: 'web',
  webAppBasePath: '/',
  webPushSubscription: {
    endpoint,
    expirationTime: null,
    keys: { p256dh: receiver.getPublicKey('base64url'), auth },
  },
})
/**
 * The space in `threadId` shows whether the link is encoded. The catalog has no such thread, so
 * the module can't compare the notice with a status and sends it regardless.
 */
const notice = {
  type: 'remote-user-notification',
  threadId: 'a b',
  projectId: 'p',
  title: 'Secret plan',
  outcome: 'needs_reply',
  isTerminal: false,
} as const

it('notifies a device as its settings allow, and forgets it once its push subscription has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-push-'))
  const store = openStore(':memory:')
  // Holds just the parts of the host that `createPushModule` takes from its context.
  const host = {
    store,
    catalog: createCatalog(store),
    settings: createSettingsStore(store),
    secrets: await openSecretStore(folder),
    sessions: createSessions(store),
    events: createEventHub(),
    signals: createHostSignals(),
    log: console.error,
  } as unknown as HostContext
  const { sessions } = host
  const phone = { label: 'Phone', device: 'Safari' }
  const { accessToken } = sessions.pair(sessions.issuePairingToken(), SCOPES, phone)
  const session = sessions.authenticate(accessToken)!
  // `mayConnect` has to allow this machine's address, which isn't public. With a patience of 50
  // ms, the first retry comes after 3 × 50 = 150 ms.
  const module = createPushModule(host, { ca, mayConnect: () => true }, 50)
  const call = (path: string, body: unknown, by = { id: session.id }) =>
    module.routes!.find((route) => route.path === path)!.handle({ body, session: by } as never)
  const endpoint = `https://localhost:${(service.address() as AddressInfo).port}/phone`
  call('/api/push/register', subscriptionAt(endpoint))
  // Publishes a variant of the notice and waits until one more message has arrived. A message too
  // many may arrive later, which the total at the end of the test reveals.
  const tell = async (news: Partial<ThreadNotice> = {}) => {
    const count = received.length
    host.events.publish({ ...notice, ...news })
    await expect.poll(() => received.length).toBe(count + 1)
    return received.at(-1)
  }
  expect(await tell()).toEqual({
    path: '/phone',
    message: { title: 'Secret plan', body: 'Waiting for your answer', threadId: 'a b', url: '/thread/a%20b' },
  })
  // The character takes three bytes in UTF-8, so the whole title would need 15,000. Cut to 200
  // characters, it takes 600 and the message passes the server's limit.
  await tell({ title: '\u9577'.repeat(5000) })
  host.settings.write({ ...host.settings.read(), remotePushRedactContent: true })
  expect(JSON.stringify(await tell())).not.toContain('Secret')

  // A device that only wants to know when a thread has finished, without a sound and in its own language.
  const wishes = { outcomes: ['finished'], silent: true, words: { finished: 'Fertig' } }
  call('/api/push/register', { ...subscriptionAt(endpoint), wishes })
  host.events.publish(notice)
  expect(await tell({ outcome: 'finished' })).toMatchObject({ message: { body: 'Fertig', silent: true } })
  // Registering again without wishes replaces the entry, so questions are sent again from here on.
  call('/api/push/register', subscriptionAt(endpoint))

  // The thread's status matches the notice when it is published but changes within the 50 ms of
  // patience, so the notice is outdated and isn't sent.
  const answered = { id: 'answered', status: 'needs_reply' } as Thread
  host.catalog.saveThread(answered)
  host.events.publish({ ...notice, threadId: answered.id })
  host.catalog.saveThread({ ...answered, status: 'working' })
  // The user has already seen these two threads on the computer. The failure needs no push message any more,
  // but the question still needs an answer.
  const failed = { id: 'failed', status: 'error' } as Thread
  // The status must be saved before `threadSeen`, because the module remembers a seen thread only
  // if its status is "error" at that moment.
  host.catalog.saveThread(failed)
  host.signals.threadSeen(failed.id)
  host.events.publish({ ...notice, threadId: failed.id, outcome: 'error' })
  const asking = { id: 'asking', status: 'needs_reply' } as Thread
  host.catalog.saveThread(asking)
  host.signals.threadSeen(asking.id)
  await tell({ threadId: asking.id })

  // A second device that claims to be the first must not replace it.
  const other = sessions.pair(sessions.issuePairingToken(), ['session:read'], phone)
  const { id: otherId } = sessions.authenticate(other.accessToken)!
  call('/api/push/register', subscriptionAt(`${endpoint}-other`), { id: otherId })
  expect(Object.keys(readHostValue(store, 'push-devices') ?? {})).toEqual([session.id, otherId])
  // This also removes the second device's entry. Otherwise each later notice would arrive twice
  // and upset the counts.
  sessions.revoke(otherId)

  // A phone in a pocket may be connected but asleep, so it still needs the push message.
  module.sessionConnected!(session.id, async () => false)
  await tell()
  module.sessionConnected!(session.id, async () => true)
  host.events.publish(notice)
  module.sessionDisconnected!(session.id)
  // Without a WHERE clause, this changes every session in the store. The phone's own expiry time
  // is put back afterwards.
  const pairedUntil = (time: number) => store.prepare('UPDATE sessions SET refresh_expires_at = ?').run(time)
  pairedUntil(0)
  host.events.publish(notice)
  pairedUntil(session.expiresAt)
  host.settings.write({ ...host.settings.read(), remotePushEnabled: false })
  host.events.publish(notice)
  host.settings.write({ ...host.settings.read(), remotePushEnabled: true })
  // The push service can't be reached for a moment.
  status = 503
  // This attempt is the seventh message. It is recorded although the server answers with 503, and
  // the retry after 150 ms, now answered with 201, is the eighth.
  await tell()
  status = 201
  await expect.poll(() => received.length).toBe(8)
  status = 410
  await tell()
  await expect.poll(() => readHostValue(store, 'push-devices')).toEqual({})
  // The push service has reported that the device is gone, so the host doesn't send this notice. The count
  // also shows that it sent none of the earlier notices that the device didn't need or want.
  host.events.publish(notice)
  // Longer than the patience of 50 ms and the first retry after 150 ms together, so a message sent
  // by mistake would have arrived.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(received).toHaveLength(9)
  // The browser may not know that its subscription has ended, and registers the same address again.
  expect(call('/api/push/register', subscriptionAt(endpoint))).toEqual({ isSubscriptionEnded: true })
  expect(readHostValue(store, 'push-devices')).toEqual({})
  store.close()
  rmSync(folder, { recursive: true })
})

it('refuses push addresses in the local network', async () => {
  const host = await startTestHost()
  const { publicKey } = await host.client.get<{ publicKey: string }>('/api/push/config')
  // An uncompressed point on the P-256 curve has 65 bytes: one for the format and 32 for each
  // coordinate.
  expect(Buffer.from(publicKey, 'base64url')).toHaveLength(65)
  for (const endpoint of [
    'https://127.0.0.1/x',
    'https://[::1]/x',
    'https://192.168.1.1/',
    'http://push.example/',
  ]) {
    // The first three addresses fail because of their IP address, the last one because it doesn't
    // use HTTPS.
    const refused = host.client.post('/api/push/register', subscriptionAt(endpoint))
    await expect(refused, endpoint).rejects.toMatchObject({ status: expect.toBeOneOf([400, 422]) as number })
  }
  await host.stop()
})

it.each([
  ['a known push service through a transparent proxy', 'fcm.googleapis.com', '198.18.0.7', true],
  ['an unknown domain through a transparent proxy', 'fcm.googleapis.com.router.test', '198.18.0.7', false],
  ['a known domain at a local address', 'fcm.googleapis.com', '10.0.0.7', false],
  ['a known domain at a local IPv6 address', 'fcm.googleapis.com', 'fd00::7', false],
])('detects whether a push message may be sent to %s (%s at %s): %s', (_name, host, address, isReached) => {
  expect(addressCheckFor(`https://${host}/send`)(address)).toBe(isReached)
})
