import { databaseResult } from '../../state/persistence/databaseResult.ts'
import { keysWithPrefix } from '../../state/persistence/keysWithPrefix.ts'
import * as z from 'zod'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { lazy, nonEmpty } from '../../contracts/kit.ts'
import { BoundedHistoryPageSchema } from '../../contracts/records/threads/historyPages.ts'
import type { CachedHistory } from '../../runtime/client/history.ts'
import { RECENT_HISTORY } from '../limits.ts'

/*
 * Caches the newest page of recently read histories. At the next start, the client offers it to the host,
 * which usually answers that nothing changed. Any error counts as a cache miss.
 */

const RecentHistoryHeadSchema = z.object({
  version: z.literal(2),
  /** Identifies the host connection and the thread. */
  key: nonEmpty,
  /** The thread's id on its host. */
  threadId: nonEmpty,
  /** Length of the history as JSON. */
  bytes: z.number(),
  updatedAt: z.number(),
})
const RecentHistoryRecordSchema = lazy(() =>
  RecentHistoryHeadSchema.extend({
    history: BoundedHistoryPageSchema.pick({
      runtimeItems: true,
      runtimeNextCursor: true,
      completedTurns: true,
      completedTurnsNextCursor: true,
      contextUsage: true,
    }).extend({ revision: nonEmpty }),
  }),
)
type RecentHistoryRecord = z.infer<typeof RecentHistoryRecordSchema>

const DATABASE = 'quorvane-recent-history'
const STORE = 'histories'
const { maxRecordBytes, maxItems, maxRecords, maxTotalBytes, openTimeoutMs } = RECENT_HISTORY

/**
 * Keys of the cached histories. They show at once if a history isn't cached. The database would answer later,
 * when the window is already busy rendering the thread. Histories that another window has cached since are
 * missing here, and are read from the host instead.
 */
const kept = { keys: new Set<IDBValidKey>(), isComplete: false }

export async function readRecentHistory(
  recentHistoryKey: string,
  hostThreadId: string,
): Promise<CachedHistory | undefined> {
  if (typeof indexedDB === 'undefined') return undefined
  const key = recordKey(recentHistoryKey, hostThreadId)
  if (kept.isComplete && !kept.keys.has(key)) return undefined
  try {
    const database = await openRecentHistoryCache()
    const stored = await databaseResult(database.transaction(STORE).objectStore(STORE).get(key))
    const { data: record } = RecentHistoryRecordSchema.safeParse(stored)
    if (record?.key !== key || record.threadId !== hostThreadId) return undefined
    const bytes = JSON.stringify(record.history).length
    return bytes === record.bytes && bytes <= maxRecordBytes ? record.history : undefined
  } catch {
    return undefined
  }
}

/**
 * Caches a history. If it is too large, only deletes the thread's previous one, which is outdated and would
 * be useless to the host.
 */
export async function writeRecentHistory(
  recentHistoryKey: string,
  hostThreadId: string,
  history: CachedHistory,
  isCurrent: () => boolean,
): Promise<void> {
  if (typeof indexedDB === 'undefined' || !isCurrent()) return
  const bytes = history.runtimeItems.length > maxItems ? maxRecordBytes + 1 : JSON.stringify(history).length
  try {
    const database = await openRecentHistoryCache()
    if (!isCurrent()) return
    const histories = database.transaction(STORE, 'readwrite').objectStore(STORE)
    const key = recordKey(recentHistoryKey, hostThreadId)
    const isKept = bytes <= maxRecordBytes
    const record: RecentHistoryRecord = {
      version: 2,
      key,
      threadId: hostThreadId,
      history,
      bytes,
      updatedAt: Date.now(),
    }
    kept.keys.add(key)
    if (isKept) await databaseResult(histories.put(record))
    else await databaseResult(histories.delete(key))
    await trim(histories, key, isKept ? bytes : 0)
  } catch {
    // Ignore the error. Without a cached copy, the next start reads the whole page from the host.
  }
}

/** Deletes all cached histories of a host. Call when a paired host is removed. */
export async function forgetRecentHistories(connectionKey: string): Promise<void> {
  if (typeof indexedDB === 'undefined') return
  const database = await openRecentHistoryCache()
  const histories = database.transaction(STORE, 'readwrite').objectStore(STORE)
  // The keys of a host's histories are JSON lists that start with its connection, so they share a prefix.
  const prefix = JSON.stringify([JSON.stringify([connectionKey]).slice(0, -1)]).slice(0, -2)
  await databaseResult(histories.delete(keysWithPrefix(prefix)))
}

let connection: Promise<IDBDatabase> | undefined

export function openRecentHistoryCache(): Promise<IDBDatabase> {
  if (connection) return connection
  connection = connect().catch((error: unknown) => {
    connection = undefined
    throw error
  })
  ignoreFailure(connection.then(learnKeys))
  return connection
}

async function learnKeys(database: IDBDatabase): Promise<void> {
  const keys = await databaseResult(database.transaction(STORE).objectStore(STORE).getAllKeys())
  for (const key of keys) kept.keys.add(key)
  kept.isComplete = true
}

/**
 * Deletes the oldest histories until the rest fits the limits. `written` is the key of the history that was
 * just stored, and `bytes` is its length. If that history was deleted instead, `bytes` is 0.
 */
function trim(histories: IDBObjectStore, written: string, bytes: number): Promise<void> {
  let count = bytes > 0 ? 1 : 0
  let total = bytes
  return new Promise((resolve, reject) => {
    const walk = histories.index('updatedAt').openCursor(null, 'prev')
    walk.onerror = () => reject(walk.error ?? new Error('Unable to trim the recent history cache.'))
    walk.onsuccess = () => {
      const cursor = walk.result
      if (!cursor) return resolve()
      if (cursor.primaryKey !== written) {
        // The history itself is validated when it is read, so validate only the rest of the record here.
        const { data: record } = RecentHistoryHeadSchema.safeParse(cursor.value)
        if (!record || count >= maxRecords || total + record.bytes > maxTotalBytes) {
          cursor.delete()
        } else {
          count++
          total += record.bytes
        }
      }
      cursor.continue()
    }
  })
}

function connect(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1)
    let hasGivenUp = false
    const giveUp = (error: Error) => {
      hasGivenUp = true
      clearTimeout(timer)
      reject(error)
    }
    const timer = setTimeout(() => giveUp(new Error('Recent history cache timed out.')), openTimeoutMs)
    request.onupgradeneeded = () => {
      request.result.createObjectStore(STORE, { keyPath: 'key' }).createIndex('updatedAt', 'updatedAt')
    }
    request.onerror = () => giveUp(request.error ?? new Error('Unable to open the recent history cache.'))
    request.onblocked = () => giveUp(new Error('Recent history cache is blocked.'))
    request.onsuccess = () => {
      const database = request.result
      if (hasGivenUp) return database.close()
      clearTimeout(timer)
      // Phones close the database connections of background pages. The page may be used again days later, so
      // the next access must open a new connection.
      database.onclose = () => {
        connection = undefined
      }
      // Close the connection. Otherwise, another window with a newer client couldn't upgrade the database.
      database.onversionchange = () => {
        database.close()
        connection = undefined
      }
      resolve(database)
    }
  })
}

function recordKey(recentHistoryKey: string, hostThreadId: string): string {
  return JSON.stringify([recentHistoryKey, hostThreadId])
}
