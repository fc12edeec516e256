import { estimateValueBytes } from './estimateValueBytes.ts'

/*
 * The prompts of a whole thread, for jumping between them. A stale index stays readable until the host
 * answered with a new one, so the list does not blink while the agent works.
 */

interface Entry {
  /** The host it was read from; another host's thread may carry the same id for a moment. */
  owner: string
  index?: unknown
  bytes: number
  isStale: boolean
  isRefreshing: boolean
  load: Promise<unknown>
}

const MAX_ENTRIES = 32
const MAX_BYTES = 4 * 1024 * 1024

/** Least recently used first. */
const entries = new Map<string, Entry>()

/** Callers for the same thread and owner share one load. Null when there is no index, or nobody wants it now. */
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

/** Puts a new entry in place of the old one, so that a load still running for that one stores nothing. */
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
    // An old index is better than none, and the next caller asks again.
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
