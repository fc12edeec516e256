import { isCertificateTrusted } from '../../boot/offline/registerServiceWorker.ts'
import type { PushWishes, WebPushSubscription } from '../../contracts/records/hosts/push.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { detectClientPlatform, isStandaloneWebApp } from '../../runtime/values/platform.ts'

/** Browsers sometimes refuse a subscription right after the permission was given. */
const PUSH_RETRY_DELAYS_MS = [250, 750, 1500]

type Client = Pick<RemoteHostClient, 'webPushConfig' | 'registerPush' | 'unregisterPush'>

/** On iOS, only installed apps can receive push messages. */
export function isWebPushSupported(): boolean {
  if (!('Notification' in globalThis && 'PushManager' in globalThis && 'serviceWorker' in navigator))
    return false
  return detectClientPlatform() !== 'ios' || isStandaloneWebApp()
}

/** Makes the host send push messages to this browser. Returns false if the browser may not show any. */
export async function registerWebPush(
  client: Client,
  deviceId: string,
  wishes: PushWishes,
): Promise<boolean> {
  if (!isWebPushSupported() || Notification.permission !== 'granted') return false
  // Don't wait for `serviceWorker.ready` without a trusted certificate, because it would never resolve.
  if (!(await isCertificateTrusted())) return false
  const [{ publicKey }, registration] = await Promise.all([
    client.webPushConfig(),
    navigator.serviceWorker.ready,
  ])
  const hostKey = decodeBase64Url(publicKey)
  let subscription = await registration.pushManager.getSubscription()
  // Replace a subscription that was made for another host, because the push service would refuse this host's
  // messages to it.
  if (subscription && !isSameKey(subscription.options.applicationServerKey, hostKey)) {
    await subscription.unsubscribe()
    subscription = null
  }
  subscription ??= await subscribe(registration, hostKey)
  const register = (held: PushSubscription) =>
    client.registerPush({
      deviceId,
      platform: 'web',
      webPushSubscription: serializePushSubscription(held),
      webAppBasePath: '/',
      wishes,
    })
  // The push service may have dropped the subscription without the browser's knowledge. Then subscribe again.
  if ((await register(subscription)).isSubscriptionEnded) {
    await subscription.unsubscribe()
    await register(await subscribe(registration, hostKey))
  }
  return true
}

/**
 * Ends the registration in the browser and on the host. If one of the two fails, the other still stops the
 * push messages.
 */
export async function unregisterWebPush(client: Client, deviceId: string): Promise<void> {
  await Promise.allSettled([
    client.unregisterPush(deviceId),
    navigator.serviceWorker?.getRegistration().then(async (registration) => {
      await (await registration?.pushManager.getSubscription())?.unsubscribe()
    }),
  ])
}

async function subscribe(
  { pushManager }: ServiceWorkerRegistration,
  applicationServerKey: Uint8Array<ArrayBuffer>,
): Promise<PushSubscription> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey })
    } catch (error) {
      const delay = PUSH_RETRY_DELAYS_MS[attempt]
      const isPassing =
        error instanceof DOMException && ['AbortError', 'NotAllowedError'].includes(error.name)
      if (delay === undefined || !isPassing || Notification.permission !== 'granted') throw error
      await new Promise((resolve) => setTimeout(resolve, delay))
    }
  }
}

function serializePushSubscription(subscription: PushSubscription): WebPushSubscription {
  const { endpoint, expirationTime = null, keys: { p256dh, auth } = {} } = subscription.toJSON()
  if (!endpoint || !p256dh || !auth) throw new Error('Browser returned an incomplete Web Push subscription.')
  return { endpoint, expirationTime, keys: { p256dh, auth } }
}

function isSameKey(held: ArrayBuffer | null, wanted: Uint8Array): boolean {
  const bytes = held && new Uint8Array(held)
  return bytes?.length === wanted.length && bytes.every((byte, index) => byte === wanted[index])
}

function decodeBase64Url(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text.replaceAll('-', '+').replaceAll('_', '/'))
  return Uint8Array.from(binary, (character) => character.charCodeAt(0))
}
