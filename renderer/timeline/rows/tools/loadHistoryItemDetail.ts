/*
 * Loads the full version of a history item from its host and keeps recent ones in memory. A call
 * is answered from the details cache, joins a running load or starts a new one, and each caller
 * must release what it got. Both maps share a key made of session, thread and item, and an entry
 * also has to match the item object itself.
 */
import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { estimateValueBytes } from '../../../runtime/history/estimateValueBytes.ts'
import { getThread } from '../../../state/selectors/records.ts'
import type { HostConnectionAdapter } from '../../../threads/hostConnectionAdapter.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

const MAX_ENTRIES = 32
const MAX_BYTES = 16 * 1024 * 1024

type Load = {
  source: RuntimeItem
  abort: AbortController
  readers: number
  promise: Promise<HostRuntimeItem>
}

/**
 * The items that were read, the least recently used first. An entry is only valid for the item object for
 * which it was read.
 */
const details = new Map<string, { source: RuntimeItem; detail: HostRuntimeItem; bytes: number }>()
const loads = new Map<string, Load>()

/**
 * Reads the whole item if the history only has a summary. Callers share a request, which is aborted when the
 * last one releases it.
 */
export function loadHistoryItemDetail(threadId: string, item: RuntimeItem) {
  const thread = getThread(threadId)
  const adapter = thread && hostAdapterFor(thread)
  const key = JSON.stringify([adapter?.sessionKey, threadId, item.id])
  const cached = details.get(key)
  if (cached?.source === item) {
    // Deleting and setting again moves the entry to the end of the map, which marks it as the most
    // recently used.
    details.delete(key)
    details.set(key, cached)
    return { promise: Promise.resolve(cached.detail), release: () => {} }
  }

  const running = loads.get(key)
  // A load whose last reader has left is already aborted, so a new caller must not join it.
  const load =
    running?.source === item && !running.abort.signal.aborted ? running : startLoad(key, item, adapter)
  load.readers++
  let isReleased = false
  function release(): void {
    // isReleased makes a second call harmless. Otherwise one caller could use up another's share
    // and abort its request.
    if (!isReleased && --load.readers === 0) load.abort.abort()
    isReleased = true
  }
  return { promise: load.promise, release }
}

function startLoad(
  key: string,
  source: RuntimeItem,
  adapter: HostConnectionAdapter | null | undefined,
): Load {
  const abort = new AbortController()
  const isNewest = () => loads.get(key)?.abort === abort
  async function read(): Promise<HostRuntimeItem> {
    if (!adapter) throw new Error('History detail owner is unavailable.')
    const { signal } = abort
    const detail = await adapter.withClient((client) =>
      client.threadHistoryItem(adapter.hostId, source.id, { signal }),
    )
    // The connection may have been replaced during the request, so its answer is rejected rather
    // than cached.
    if (!adapter.isCurrent()) throw new Error('History detail connection changed.')
    signal.throwIfAborted()
    if (isNewest()) remember(key, source, detail)
    return detail
  }
  // The finally callback runs after loads.set, even if read fails at once. It removes only its own
  // load, since a newer one may have taken the key.
  const load = { source, abort, readers: 0, promise: read().finally(() => isNewest() && loads.delete(key)) }
  loads.set(key, load)
  return load
}

function remember(key: string, source: RuntimeItem, detail: HostRuntimeItem): void {
  const bytes = estimateValueBytes(detail)
  // An item over the limit isn't cached, so the loop below never has to evict the entry just
  // added.
  if (bytes > MAX_BYTES) return
  details.delete(key)
  details.set(key, { source, detail, bytes })
  let total = [...details.values()].reduce((sum, entry) => sum + entry.bytes, 0)
  // Maps iterate in insertion order, so the least recently used go first. With 14 MB held and 4 MB
  // added, entries are dropped until at most 16 MB and 32 entries remain.
  for (const [oldest, entry] of details) {
    if (total <= MAX_BYTES && details.size <= MAX_ENTRIES) return
    details.delete(oldest)
    total -= entry.bytes
  }
}
