import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { askPage } from './askPage.ts'
import { NOTIFICATION_ICON } from './buildFacts.ts'
import { base, shellPath } from './buildCache.ts'
import { notificationTag, OPEN_PATH, readThreadMessage, resolveOwnPath } from './threadMessage.ts'
import { scope } from './workerScope.ts'

const WAKING_MS = 300
/** A mark on nothing: Android shows only where it isn't transparent, in one colour, so that the icon would be a square. */
const BADGE = 'icons/badge-96.png'

/** Pages tell the user themselves, as long as one can be seen. */
export async function showThreadNotification(text: string | undefined): Promise<void> {
  const message = readThreadMessage(parseJson(text ?? ''), base.origin)
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  if (!message || pages.some(({ visibilityState }) => visibilityState === 'visible'))
    return keepSubscription()
  const options: NotificationOptions & { renotify: boolean } = {
    body: message.body,
    icon: shellPath(NOTIFICATION_ICON),
    badge: shellPath(BADGE),
    silent: message.silent === true,
    tag: notificationTag(message.threadId),
    // One that was left there about the same thread would otherwise be replaced without a sound.
    renotify: true,
    data: message.url,
  }
  await scope.registration.showNotification(message.title, options)
}

/** Apple's service stops telling a browser that has shown nothing three times. What is shown and closed at once counts. */
async function keepSubscription(): Promise<void> {
  const { registration } = scope
  const subscription = await registration.pushManager.getSubscription()
  if (!subscription || !new URL(subscription.endpoint).hostname.endsWith('.push.apple.com')) return
  const tag = 'quorvane-seen'
  await registration.showNotification('Quorvane', { tag, silent: true })
  for (const shown of await registration.getNotifications({ tag })) shown.close()
}

export async function openNotification({ data }: { data: unknown }): Promise<void> {
  const url = resolveOwnPath(data, base.origin)
  if (!url) return
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find((each) => new URL(each.url).origin === base.origin)
  if (!page) {
    await scope.clients.openWindow(url)
    return
  }
  const answer = askPage<{ isTaken: boolean }>(page, { type: OPEN_PATH, path: data })
  // One that is awake has the thread there before it comes to the front, so that what it showed until then isn't taken for
  // seen. One that sleeps wakes by it. Later than a second after the press, some browsers bring nothing to the front any more.
  await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, WAKING_MS))])
  await page.focus().catch(() => undefined)
  // It keeps what else it holds.
  if ((await answer).isTaken) return
  // A page that another worker controls can't be led from here.
  const shown = await page.navigate(url).catch(() => undefined)
  if (!shown) await scope.clients.openWindow(url)
}
