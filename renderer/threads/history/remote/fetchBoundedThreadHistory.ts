/*
 * Offers the host the cached copy of a history, if one can be read in time, and requests the
 * newest page. The request runs on the given client or on the adapter's own, and ends early if the
 * caller aborts or the adapter is replaced. The host's answer is returned as it came, so the
 * caller still has to check which kind of page it got.
 */
import type { BoundedHistoryPage } from '../../../contracts/records/threads/historyPages.ts'
import { NEGOTIATED_READ_LIMITS } from '../../../contracts/wire/readLimits.ts'
import type { BoundedReadResult } from '../../../runtime/client/boundedReads.ts'
import type { CachedHistory } from '../../../runtime/client/history.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { acceptsRuntimeHistoryNotices } from '../../../runtime/connections/hostFlags.ts'
import { readRecentHistory } from '../recentHistoryCache.ts'
import { FIRST_PAGE } from '../../limits.ts'
import type { HostAdapter } from '../../../remote/adapters/types.ts'

/** How long to wait for the cached history, because a slow disk must not delay the request to the host. */
const CACHE_LIMIT_MS = 300

/**
 * Reads the newest page of a thread's history. The host omits what this browser has cached and
 * is still valid.
 */
export async function fetchBoundedThreadHistory(
  adapter: HostAdapter,
  signal?: AbortSignal,
  client?: RemoteHostClient,
): Promise<BoundedReadResult<BoundedHistoryPage>> {
  const { authority, hostId, recentHistoryKey, omitsHistoryScrollback } = adapter
  const cached = recentHistoryKey && (await withinTime(readRecentHistory(recentHistoryKey, hostId)))
  // The wait for the cache ignores the signal, so an abort during it is noticed here, before a
  // request starts.
  signal?.throwIfAborted()
  const replaced = new AbortController()
  const stopWatching = adapter.onReplaced(() => replaced.abort())
  // Without a cache key, `historyCache` is left out. With a key, it is the cached history, or
  // `true` if none was found in time.
  const read = (from: RemoteHostClient) =>
    from.boundedThreadHistory(hostId, {
      ...(recentHistoryKey !== undefined && { historyCache: cached || true }),
      targetTimelineEntryCount: FIRST_PAGE.targetTimelineEntryCount,
      compactDetails: true,
      omitScrollback: omitsHistoryScrollback,
      noticesCapable: authority !== undefined && acceptsRuntimeHistoryNotices({ authority }),
      ...NEGOTIATED_READ_LIMITS,
      signal: signal ? AbortSignal.any([signal, replaced.signal]) : replaced.signal,
    })
  try {
    // The `await` keeps the watcher registered until the read settles. Returning the bare promise
    // would run `finally` at once.
    return await (client ? read(client) : adapter.withClient(read))
  } finally {
    stopWatching()
  }
}

function withinTime(reading: Promise<CachedHistory | undefined>): Promise<CachedHistory | undefined> {
  // A cache read that takes longer than 300 ms isn't cancelled, but its result is ignored and
  // counts as a miss.
  const timeout = new Promise<undefined>((resolve) => setTimeout(() => resolve(undefined), CACHE_LIMIT_MS))
  return Promise.race([reading, timeout])
}
