import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { askPage } from './askPage.ts'
import { NOTIFICATION_ICON } from './buildFacts.ts'
import { base, shellPath } from './buildCache.ts'
import { notificationTag, OPEN_PATH, readThreadMessage, resolveOwnPath } from './threadMessage.ts'
import { scope } from './workerScope.ts'

/** Pages tell the user themselves, as long as one can be seen. */
export async function showThreadNotification(text: string | undefined): Promise<void> {
  const message = readThreadMessage(parseJson(text ?? ''), base.origin)
  if (!message) return
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  if (pages.some(({ visibilityState }) => visibilityState === 'visible')) return
  const icon = shellPath(NOTIFICATION_ICON)
  const options: NotificationOptions & { renotify: boolean } = {
    body: message.body,
    icon,
    badge: icon,
    silent: message.silent === true,
    tag: notificationTag(message.threadId),
    // One that was left there about the same thread would otherwise be replaced without a sound.
    renotify: true,
    data: message.url,
  }
  await scope.registration.showNotification(message.title, options)
}

export async function openNotification({ data }: { data: unknown }): Promise<void> {
  const url = resolveOwnPath(data, base.origin)
  if (!url) return
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find((each) => new URL(each.url).origin === base.origin)
  // One that is awake shows the thread at once, and keeps what else it holds.
  if (page && (await askPage<{ isTaken: boolean }>(page, { type: OPEN_PATH, path: data })).isTaken) {
    await page.focus()
    return
  }
  // A page that another worker controls can't be led from here.
  const shown = await page?.navigate(url).catch(() => undefined)
  if (shown) await shown.focus()
  else await scope.clients.openWindow(url)
}
