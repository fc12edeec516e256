import { estimateValueBytes } from './estimateValueBytes.ts'

/*
 * Caches the list of all prompts of a thread, which the user can jump between. A stale index stays readable
 * until the host returns a new one, so the list doesn't flicker while the agent works.
 */

interface Entry {
  /**
   * The host from which the list of prompts was read. The entry is only used for the same host, because a
   * thread of another host may briefly have the same id.
   */
  owner: string
  index?: unknown
  bytes: number
  isStale: boolean
  isRefreshing: boolean
  load: Promise<unknown>
}

const MAX_ENTRIES = 32
const MAX_BYTES = 4 * 1024 * 1024

/** The cached lists of prompts, with the least recently used first. */
const entries = new Map<string, Entry>()

/**
 * Loads the list of a thread's prompts, sharing one load between callers for the same thread and owner.
 * Resolves with null if there is no list, or if `isCurrent` returns false after loading.
 */
export function loadThreadPromptIndex<Index>(
  threadId: string,
  owner: string,
  load: () => Promise<Index | null | undefined>,
  isCurrent: () => boolean,
): Promise<Index | null> {
  const known = entryOf(threadId, owner)
  if (known && (!known.isStale || known.isRefreshing)) {
    markMostRecent(threadId, known)
    return known.load as Promise<Index | null>
  }
  const entry: Entry = {
    owner,
    index: known?.index,
    bytes: known?.bytes ?? 0,
    isStale: known?.isStale ?? false,
    isRefreshing: true,
    load: Promise.resolve().then(() => runLoad(threadId, entry, load, isCurrent)),
  }
  entries.set(threadId, entry)
  prune()
  return entry.load as Promise<Index | null>
}

export function getCachedThreadPromptIndex<Index>(threadId: string, owner: string): Index | undefined {
  const entry = entryOf(threadId, owner)
  if (entry) markMostRecent(threadId, entry)
  return entry?.index as Index | undefined
}

export function isThreadPromptIndexStale(threadId: string, owner: string): boolean {
  return entryOf(threadId, owner)?.isStale ?? false
}

/**
 * Makes the next caller load the thread's cached list of prompts again. If that is already being loaded
 * again, the result isn't stored, because it may be outdated, too. Doesn't affect the first load.
 */
export function markThreadPromptIndexStale(threadId: string): void {
  const entry = entries.get(threadId)
  if (entry?.index === undefined) return
  entries.set(threadId, { ...entry, isStale: true, isRefreshing: false })
}

export function forgetThreadPromptIndex(threadId: string): void {
  entries.delete(threadId)
}

async function runLoad(
  threadId: string,
  entry: Entry,
  load: () => Promise<unknown>,
  isCurrent: () => boolean,
): Promise<unknown> {
  let index: unknown
  let hasFailed = false
  try {
    index = (await load()) ?? undefined
  } catch {
    // Keep the old list of prompts. The next caller loads it again.
    hasFailed = true
  }
  if (entries.get(threadId) !== entry) return null
  entry.isRefreshing = false
  if (!hasFailed && !isCurrent()) {
    entries.delete(threadId)
    return null
  }
  if (index !== undefined) {
    Object.assign(entry, { index, bytes: estimateValueBytes(index), isStale: false })
    prune()
    return index
  }
  if (entry.index === undefined) entries.delete(threadId)
  else entry.isStale = true
  return null
}

function entryOf(threadId: string, owner: string): Entry | undefined {
  const entry = entries.get(threadId)
  return entry?.owner === owner ? entry : undefined
}

function markMostRecent(threadId: string, entry: Entry): void {
  entries.delete(threadId)
  entries.set(threadId, entry)
}

function prune(): void {
  let bytes = 0
  for (const entry of entries.values()) bytes += entry.bytes
  for (const [threadId, entry] of entries) {
    if (entries.size <= MAX_ENTRIES && bytes <= MAX_BYTES) return
    entries.delete(threadId)
    bytes -= entry.bytes
  }
}
