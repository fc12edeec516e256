import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { NOTIFIED_OUTCOMES } from '../../contracts/records/hosts/hostEvent.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { useAppStore } from '../../state/app/store.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { parseThreadDeepLink } from './threadDeepLink.ts'

const REST_MS = 1000

/**
 * Closes notifications of the service worker once their thread was seen or answered, here or on another
 * device. The worker can't do that itself, because browsers require each push message to show something.
 */
export function useCloseSettledNotifications(isConnected: boolean): void {
  useEffect(() => {
    // Undefined in private windows of some browsers, and on pages loaded over HTTP from another machine.
    const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
    if (!isConnected || !workers) return
    let timer: ReturnType<typeof setTimeout> | undefined
    function plan(): void {
      timer ??= setTimeout(() => {
        timer = undefined
        ignoreFailure(closeSettled(workers!))
      }, REST_MS)
    }
    plan()
    const stop = useAppStore.subscribe(({ threads }, before) => threads !== before.threads && plan())
    window.addEventListener('focus', plan)
    return () => {
      stop()
      window.removeEventListener('focus', plan)
      clearTimeout(timer)
    }
  }, [isConnected])
}

async function closeSettled(workers: ServiceWorkerContainer): Promise<void> {
  const registration = await workers.getRegistration()
  for (const notification of (await registration?.getNotifications()) ?? []) {
    const { threadId } = parseThreadDeepLink(String(notification.data)) ?? {}
    const { threads, view } = useAppStore.getState()
    const thread = threads.find(({ id, remoteId }) => id === threadId || remoteId === threadId)
    if (!thread || isNews(thread)) continue
    // An open thread is marked as seen even while the user isn't looking at the page, so also check the
    // focus.
    const isShown = shownPanes(view).includes(thread.id)
    if (isShown ? document.hasFocus() : await isSettledAtHost(thread).catch(() => false)) notification.close()
  }
}

const isNews = ({ status }: Pick<Thread, 'status'>) => NOTIFIED_OUTCOMES.some((outcome) => outcome === status)

/**
 * Whether a notification's thread was seen or answered. Asks the host, because right after a reconnect the
 * list of threads in this page may be older than the notification.
 */
async function isSettledAtHost(thread: Thread): Promise<boolean> {
  const host = hostAdapterFor(thread)
  const read = await host?.withClient((client) =>
    client.threadHistory(host.hostId, { targetTimelineEntryCount: 1, omitScrollback: true }),
  )
  return read !== undefined && !isNews(read.thread)
}
