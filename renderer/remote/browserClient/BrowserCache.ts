import { keysWithPrefix } from '../../state/persistence/keysWithPrefix.ts'

export interface BrowserCacheOptions {
  database: string
  version: number
  store: string
  keyPath: string
  maxRecords: number
  maxCharacters: number
  /** Returns the length of a record's text, or undefined for a record that must not be removed. */
  sizeOf: (record: unknown) => number | undefined
}

/** Limits every operation, since nothing should wait long for a cache. */
const TIME_LIMIT_MS = 5000

/**
 * A cache in the browser's database that keeps the newest records within its limits. Any failure, such as a
 * full disk or a blocked database, looks as if the record had never been stored.
 */
export class BrowserCache {
  readonly #options: BrowserCacheOptions
  #connection: Promise<IDBDatabase> | undefined

  constructor(options: BrowserCacheOptions) {
    this.#options = options
  }

  async read(key: string): Promise<unknown> {
    if (typeof indexedDB === 'undefined') return undefined
    const { store } = this.#options
    const reading = this.#open().then(
      (database) =>
        new Promise((resolve, reject) => {
          const request = database.transaction(store).objectStore(store).get(key)
          request.onsuccess = () => resolve(request.result)
          request.onerror = () => reject(request.error)
        }),
    )
    return withinTime(reading).catch(() => undefined)
  }

  /**
   * `change` receives the existing record. It returns the new one, null to delete the record, or undefined to
   * keep it.
   */
  async write(key: string, change: (held: unknown) => object | null | undefined): Promise<void> {
    if (typeof indexedDB === 'undefined') return
    const { store } = this.#options
    try {
      const transaction = (await withinTime(this.#open())).transaction(store, 'readwrite')
      const done = new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve()
        transaction.onabort = () => reject(transaction.error)
        const records = transaction.objectStore(store)
        const held = records.get(key)
        held.onsuccess = () => {
          const next = change(held.result)
          if (next === undefined) return
          if (next) records.put(next)
          else records.delete(key)
          this.#trim(records)
        }
      })
      // `abort` throws if the transaction has finished, but its event is late. So call it here, where errors
      // are caught, and not in the timer that limits the wait.
      await withinTime(done).catch(() => transaction.abort())
    } catch {
      // Ignore the error: without a cached record, the next start reads the data from the host.
    }
  }

  /** Deletes every record whose key starts with the prefix. */
  async removeAll(prefix: string): Promise<void> {
    if (typeof indexedDB === 'undefined') return
    const { store } = this.#options
    try {
      const records = (await withinTime(this.#open())).transaction(store, 'readwrite').objectStore(store)
      records.delete(keysWithPrefix(prefix))
    } catch {
      // Ignore the error: records that couldn't be deleted are removed eventually, since the oldest ones are
      // dropped first.
    }
  }

  #trim(records: IDBObjectStore): void {
    const { maxRecords, maxCharacters, sizeOf } = this.#options
    let count = 0
    let total = 0
    const newestFirst = records.index('updatedAt').openCursor(null, 'prev')
    newestFirst.onsuccess = () => {
      const cursor = newestFirst.result
      if (!cursor) return
      const size = sizeOf(cursor.value)
      if (size !== undefined) {
        if (count < maxRecords && (count === 0 || total + size <= maxCharacters)) {
          count++
          total += size
        } else cursor.delete()
      }
      cursor.continue()
    }
  }

  #open(): Promise<IDBDatabase> {
    this.#connection ??= this.#connect().catch((error: unknown) => {
      this.#connection = undefined
      throw error
    })
    return this.#connection
  }

  #connect(): Promise<IDBDatabase> {
    const { database, version, store, keyPath } = this.#options
    const request = indexedDB.open(database, version)
    let hasGivenUp = false
    const opening = new Promise<IDBDatabase>((resolve, reject) => {
      request.onupgradeneeded = () => {
        if (hasGivenUp) return request.transaction?.abort()
        const { result, transaction } = request
        const records = result.objectStoreNames.contains(store)
          ? transaction!.objectStore(store)
          : result.createObjectStore(store, { keyPath })
        if (!records.indexNames.contains('updatedAt')) records.createIndex('updatedAt', 'updatedAt')
      }
      request.onblocked = () => reject(new Error(`An older window keeps ${database} from being upgraded.`))
      request.onerror = () => reject(request.error)
      request.onsuccess = () => {
        const connection = request.result
        if (hasGivenUp) return connection.close()
        // Phones close the database connections of background pages. Such a page may be used again days
        // later, so open a new connection then.
        connection.onclose = () => {
          this.#connection = undefined
        }
        // Close the database when a newer client in another window has to upgrade it.
        connection.onversionchange = () => {
          connection.close()
          this.#connection = undefined
        }
        resolve(connection)
      }
    })
    return withinTime(opening, () => {
      hasGivenUp = true
    })
  }
}

function withinTime<Result>(work: Promise<Result>, giveUp?: () => void): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => {
      giveUp?.()
      reject(new Error('The browser took too long for its database.'))
    }, TIME_LIMIT_MS)
  })
  return Promise.race([work, timeout]).finally(() => clearTimeout(timer))
}
