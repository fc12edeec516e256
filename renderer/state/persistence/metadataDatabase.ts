import { databaseResult } from './databaseResult.ts'

/*
 * The browser's IndexedDB database of persisted store records. The window shares one connection. Each
 * operation is one transaction with a time limit, because a blocked database may never answer.
 */

export type MetadataCacheRecord = {
  /** The persistence name of the store. */
  key: string
  formatVersion: 1
  revision: number
  updatedAt: number
  bytes: number
  value: unknown
  truncated?: true
  droppedThreadCount?: number
  /** The localStorage key that the value was migrated from, and the fingerprint of its text there. */
  migratedFrom?: string
  migratedFingerprint?: string
  migratedAt?: number
}

export type RecordWrite = {
  key: string
  value: unknown
  bytes: number
  /** The revision that this write replaces. The write is refused if another window has stored a newer one. */
  expectedRevision: number
  maxTotalBytes: number
  droppedThreadCount: number
  migratedFrom?: string | undefined
  migratedFingerprint?: string | undefined
}

/** `preserved`: a newer version of the client wrote the record, so this version must not change it. */
export type WriteOutcome =
  | { kind: 'preserved' }
  | { kind: 'stale'; revision: number }
  | { kind: 'over-budget'; totalBytes: number }
  | { kind: 'committed'; revision: number }

const DATABASE = 'quorvane-renderer-cache'
const STORE = 'records'
const FORMAT_VERSION = 1
const TIME_LIMIT_MS = 10_000

export function hasMetadataDatabase(): boolean {
  return typeof indexedDB !== 'undefined'
}

export function getMetadataRecord(
  key: string,
): Promise<{ kind: 'missing' } | { kind: 'record'; record: MetadataCacheRecord } | { kind: 'future' }> {
  const failed = 'Unable to read the browser metadata cache.'
  const task = { label: 'Reading', failed, aborted: 'Browser metadata cache read aborted.' }
  return transact('readonly', task, async (records) => {
    const record = await readRecord(records, key, failed)
    if (!record) return { kind: 'missing' }
    return isOurs(record) ? { kind: 'record', record } : { kind: 'future' }
  })
}

export function putMetadataRecord(write: RecordWrite): Promise<WriteOutcome> {
  const { key, value, bytes, droppedThreadCount, migratedFrom, migratedFingerprint } = write
  const task = {
    label: 'Writing',
    failed: 'Unable to write the browser metadata cache.',
    aborted: 'Browser metadata cache write aborted.',
  }
  return transact('readwrite', task, async (records) => {
    const existing = await readRecord(records, key, 'Unable to read the metadata record.')
    if (existing && !isOurs(existing)) return { kind: 'preserved' }
    if (existing && existing.revision !== write.expectedRevision) {
      return { kind: 'stale', revision: existing.revision }
    }
    const totalBytes = bytes + (await sumOtherBytes(records, key))
    if (totalBytes > write.maxTotalBytes) return { kind: 'over-budget', totalBytes }
    const revision = (existing?.revision ?? 0) + 1
    const record: MetadataCacheRecord = {
      key,
      formatVersion: FORMAT_VERSION,
      revision,
      updatedAt: Date.now(),
      bytes,
      value,
      ...(droppedThreadCount > 0 && { truncated: true, droppedThreadCount }),
      ...(migratedFrom && { migratedFrom, migratedAt: Date.now() }),
      ...(migratedFingerprint && { migratedFingerprint }),
    }
    await databaseResult(records.put(record), task.failed)
    return { kind: 'committed', revision }
  })
}

export function deleteMetadataRecord(key: string): Promise<'missing' | 'deleted' | 'preserved'> {
  const failed = 'Unable to delete the browser metadata cache.'
  const task = { label: 'Deleting', failed, aborted: 'Browser metadata cache delete aborted.' }
  return transact('readwrite', task, async (records) => {
    const existing = await readRecord(records, key, 'Unable to read the metadata record.')
    if (!existing) return 'missing'
    if (!isOurs(existing)) return 'preserved'
    await databaseResult(records.delete(key), failed)
    return 'deleted'
  })
}

function isOurs(record: { formatVersion: number }): boolean {
  return record.formatVersion === FORMAT_VERSION
}

async function readRecord(
  records: IDBObjectStore,
  key: string,
  failed: string,
): Promise<MetadataCacheRecord | undefined> {
  return databaseResult(records.get(key) as IDBRequest<MetadataCacheRecord | undefined>, failed)
}

/** The total size of all other records. The record itself isn't read again, because it may be large. */
async function sumOtherBytes(records: IDBObjectStore, key: string): Promise<number> {
  const failed = 'Unable to inspect the browser metadata cache.'
  const keys = await databaseResult(records.getAllKeys() as IDBRequest<string[]>, failed)
  const others = keys.filter((other) => other !== key).map((other) => readRecord(records, other, failed))
  return (await Promise.all(others)).reduce((sum, record) => sum + (record?.bytes ?? 0), 0)
}

/** Resolves only when the transaction is complete, because until then a write may still be rolled back. */
async function transact<T>(
  mode: IDBTransactionMode,
  { label, failed, aborted }: { label: string; failed: string; aborted: string },
  run: (records: IDBObjectStore) => Promise<T>,
): Promise<T> {
  const database = await openMetadataDatabase()
  return new Promise<T>((resolve, reject) => {
    const transaction = database.transaction(STORE, mode)
    let outcome: { value: T } | undefined
    const timer = setTimeout(() => {
      fail(new Error(`${label} the browser metadata cache timed out after ${TIME_LIMIT_MS} ms.`))
    }, TIME_LIMIT_MS)
    const fail = (error: unknown) => {
      reject(error as Error)
      try {
        transaction.abort()
      } catch {
        // The transaction has already ended, so there is nothing to abort.
      }
    }
    transaction.oncomplete = () => {
      clearTimeout(timer)
      if (outcome) resolve(outcome.value)
      else reject(new Error(failed))
    }
    transaction.onerror = () => reject(transaction.error ?? new Error(failed))
    transaction.onabort = () => {
      clearTimeout(timer)
      reject(transaction.error ?? new Error(aborted))
    }
    run(transaction.objectStore(STORE)).then((value) => {
      outcome = { value }
    }, fail)
  })
}

let connection: Promise<IDBDatabase> | undefined

function openMetadataDatabase(): Promise<IDBDatabase> {
  connection ??= connect().catch((error: unknown) => {
    connection = undefined
    throw error
  })
  return connection
}

function connect(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1)
    let isTooLate = false
    const giveUp = (error: Error) => {
      isTooLate = true
      clearTimeout(timer)
      reject(error)
    }
    const timer = setTimeout(() => {
      giveUp(new Error(`Opening the browser metadata cache timed out after ${TIME_LIMIT_MS} ms.`))
    }, TIME_LIMIT_MS)
    request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'key' })
    request.onerror = () => giveUp(request.error ?? new Error('Unable to open the browser metadata cache.'))
    request.onblocked = () => {
      giveUp(new Error('Opening the browser metadata cache is blocked by another connection.'))
    }
    request.onsuccess = () => {
      const database = request.result
      if (isTooLate) return database.close()
      clearTimeout(timer)
      const forget = () => {
        connection = undefined
      }
      // The browser closes the database if, for instance, the user clears this site's data. The next
      // operation opens a new one.
      database.onclose = forget
      // Close this connection if another window wants to upgrade the database. The upgrade can't start while
      // older connections are open.
      database.onversionchange = () => {
        database.close()
        forget()
      }
      resolve(database)
    }
  })
}
