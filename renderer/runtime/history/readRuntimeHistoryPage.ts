/*
 * Routes a request for older items to one of two sources. A thread registered as viewed is read
 * through its session's client, using its id on the host. If that gives no page, or the thread
 * isn't viewed, `callHost` reads it by the id from the request.
 */
import { callHost } from '../bridge.ts'
import { projectRemoteRuntimeItems } from '../values/remoteIds.ts'
import {
  readViewedThreadHistoryPage,
  type RuntimeItemsPage,
  type HistoryPageRequest,
} from './readViewedThreadHistoryPage.ts'
import { viewedThread } from './viewedThreads.ts'

/** Reads older items of any thread by its id in this window. Rejects if `signal` aborts. */
export async function readRuntimeHistoryPage(
  request: HistoryPageRequest,
): Promise<RuntimeItemsPage | undefined> {
  const { signal, ...payload } = request
  const viewed = viewedThread(request.threadId)
  if (viewed) {
    const { session } = viewed
    const page = await session.withClient((client) =>
      readViewedThreadHistoryPage(client, viewed, { ...request, threadId: session.hostId }),
    )
    if (page) return withLocalIds(page, session.connectionKey)
  }
  // `callHost` isn't given the signal, so it is checked by hand before and after the call.
  signal?.throwIfAborted()
  const page = await callHost('dbGetThreadRuntimeItemsPage', payload)
  signal?.throwIfAborted()
  return page as RuntimeItemsPage | undefined
}

/**
 * Without a connection key, the items keep their ids.
 */
function withLocalIds(page: RuntimeItemsPage, connectionKey: string | undefined): RuntimeItemsPage {
  return connectionKey ? { ...page, items: projectRemoteRuntimeItems(connectionKey, page.items) } : page
}
