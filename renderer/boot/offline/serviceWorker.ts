import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { answerRequest, storeReportedAssets } from './answerRequests.ts'
import { storeBuild } from './buildCache.ts'
import { BUILD_VERSION } from './buildFacts.ts'
import { refreshPage, refreshPages, retireOlderBuilds } from './pageBuilds.ts'
import { openNotification, showThreadNotification } from './threadNotifications.ts'
import { scope, type WindowClient, type WorkerMessageEvent } from './workerScope.ts'

/*
 * The service worker. It keeps a copy of the client in the browser, so that the client starts without a
 * connection, and moves open pages to a new build. It never handles requests to the host's own paths.
 */

scope.addEventListener('install', (event) => event.waitUntil(storeBuild().then(() => scope.skipWaiting())))

scope.addEventListener('activate', (event) => {
  const takeOver = async () => {
    await scope.clients.claim()
    // Send a message to this worker, which then reloads the pages. Don't reload them here, because they can't
    // load before the `activate` event has ended.
    scope.registration.active?.postMessage({ type: 'refresh-build-clients' })
  }
  event.waitUntil(takeOver())
})

scope.addEventListener('fetch', answerRequest)
scope.addEventListener('message', (event) => event.waitUntil(takeMessage(event)))
scope.addEventListener('push', (event) => event.waitUntil(showThreadNotification(event.data?.text())))
scope.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openNotification(event.notification))
})

async function takeMessage({ data, source }: WorkerMessageEvent): Promise<void> {
  if (!isRecord(data)) return
  switch (data.type) {
    case 'activate-build':
      return scope.skipWaiting()
    case 'cache-build-assets':
      return storeReportedAssets(data.urls)
    case 'refresh-build-clients':
      if (source && 'scriptURL' in source && source.scriptURL === scope.location.href) await refreshPages()
      return undefined
    case 'check-build': {
      const { installing, waiting } = scope.registration
      if (!isPage(source) || installing || waiting) return undefined
      if (data.version !== BUILD_VERSION) await refreshPage(source)
      return retireOlderBuilds()
    }
  }
}

const isPage = (source: WorkerMessageEvent['source']): source is WindowClient =>
  source !== null && 'type' in source && source.type === 'window'
