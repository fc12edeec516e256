/*
 * Plays through a host that reports the browser's subscription as ended. The fake push service
 * numbers its endpoints, and the fake client records each endpoint it is given, so the recorded
 * numbers show when `registerWebPush` subscribed again.
 */
import { expect, it, vi } from 'vitest'
import type { PushRegistration } from '../../contracts/records/hosts/push.ts'
import { registerWebPush } from './webPush.ts'

it("subscribes again if the push service has ended the browser's subscription", async () => {
  const key = new Uint8Array([1, 2, 3])
  let made = 0
  let held: object | null = null
  const subscribe = async () => {
    const endpoint = `https://push.test/${++made}`
    // The same bytes as the host's public key below. With another key, the subscription would be
    // replaced before the host ever saw `/1`.
    held = {
      options: { applicationServerKey: key.buffer },
      toJSON: () => ({ endpoint, keys: { p256dh: 'a', auth: 'b' } }),
      unsubscribe: async () => void (held = null),
    }
    return held
  }
  await subscribe()
  const registration = { pushManager: { getSubscription: async () => held, subscribe } }
  vi.stubGlobal('navigator', {
    userAgent: '',
    serviceWorker: { ready: Promise.resolve(registration), register: async () => registration },
  })
  vi.stubGlobal('isSecureContext', true)
  vi.stubGlobal('PushManager', class {})
  vi.stubGlobal('Notification', { permission: 'granted' })

  const registered: string[] = []
  const client = {
    webPushConfig: async () => ({ publicKey: btoa('\u0001\u0002\u0003') }),
    registerPush: async ({ webPushSubscription }: PushRegistration) => {
      registered.push(webPushSubscription!.endpoint)
      return webPushSubscription!.endpoint.endsWith('/1') ? { isSubscriptionEnded: true } : {}
    },
    unregisterPush: async () => {},
  }
  const register = () => registerWebPush(client, 'phone', { outcomes: [], silent: false })
  expect(await register()).toBe(true)
  expect(await register()).toBe(true)
  // The first call sends `/1`, is told that it ended, and sends the new `/2`. The second call
  // finds `/2` still held and sends it again without subscribing.
  expect(registered.map((endpoint) => endpoint.at(-1))).toEqual(['1', '2', '2'])
})
