import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { askPage } from './askPage.ts'
import { NOTIFICATION_ICON } from './buildFacts.ts'
import { base, shellPath } from './buildCache.ts'
import { notificationTag, OPEN_PATH, readThreadMessage, resolveOwnPath } from './threadMessage.ts'
import { scope } from './workerScope.ts'

const WAKING_MS = 300
/**
 * The small icon of a notification: a shape on a transparent background. Android only uses its opacity and
 * draws it in one colour, so the app's icon would be a plain square.
 */
const BADGE = 'icons/badge-96.png'

/** Shows a notification unless a page is visible, because visible pages notify the user themselves. */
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
    // This lets a notification make a sound even if it replaces an older one about the same thread.
    renotify: true,
    data: message.url,
  }
  await scope.registration.showNotification(message.title, options)
}

/**
 * Apple's push service stops sending to a browser that has shown no notification for three messages. Showing
 * one and closing it immediately is enough.
 */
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
  // Give the page a moment to open the thread before it comes to the front, so that the thread it showed
  // before isn't marked as seen. Don't wait longer: a sleeping page only wakes up by coming to the front, and
  // some browsers only allow that within a second after the click.
  await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, WAKING_MS))])
  await page.focus().catch(() => undefined)
  // The page has opened the thread itself, so don't reload it, which would lose its state.
  if ((await answer).isTaken) return
  // Navigating fails if another service worker controls the page. Open a new window in this case.
  const shown = await page.navigate(url).catch(() => undefined)
  if (!shown) await scope.clients.openWindow(url)
}
