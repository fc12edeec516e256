/** A record in the vault: either the encryption key, under `cryptoKey`, or an encrypted token. */
export interface VaultRecord {
  key: string
  cryptoKey?: CryptoKey
  iv?: Uint8Array<ArrayBuffer>
  data?: ArrayBuffer
}

const DATABASE = 'quorvane-token-vault'
const STORE = 'records'
/** The time limit for opening the database, and for each transaction. */
const TIME_LIMIT_MS = 5000

type Handle = Promise<IDBDatabase>
type IsCurrent = () => boolean
type Deliver<T> = (result: T) => void

const always: IsCurrent = () => true

/**
 * The database in which all windows of this browser profile store their tokens. Any failure closes the
 * connection, and the next call opens a new one.
 */
export class TokenVault {
  #handle: Handle | undefined
  readonly #onInvalidated: () => void

  constructor(onInvalidated: () => void) {
    this.#onInvalidated = onInvalidated
  }

  invalidate(handle: Handle | undefined): void {
    if (!handle || this.#handle !== handle) return
    this.#handle = undefined
    this.#onInvalidated()
  }

  open(): Handle {
    if (this.#handle) return this.#handle
    const handle: Handle = new Promise((resolve, reject) => {
      const text = 'Unable to open the token vault.'
      const request = indexedDB.open(DATABASE)
      let isSettled = false
      const isWanted = () => !isSettled && this.#handle === handle
      const fail = (error: Error) => {
        if (isSettled) return
        isSettled = true
        clearTimeout(timer)
        abortQuietly(request.transaction)
        reject(error)
      }
      const timer = setTimeout(() => fail(timeoutError(text)), TIME_LIMIT_MS)
      request.onerror = () => fail(request.error ?? new Error(text))
      request.onblocked = () => fail(new Error(text))
      request.onupgradeneeded = () => {
        if (!isWanted()) return abortQuietly(request.transaction)
        const { result: database } = request
        if (!database.objectStoreNames.contains(STORE)) database.createObjectStore(STORE, { keyPath: 'key' })
      }
      request.onsuccess = () => {
        const { result: database } = request
        if (!isWanted()) {
          database.close()
          return fail(new Error(text))
        }
        isSettled = true
        clearTimeout(timer)
        // Close the database when a newer client in another window has to upgrade it.
        database.onversionchange = () => {
          database.close()
          this.invalidate(handle)
        }
        database.onclose = () => this.invalidate(handle)
        resolve(database)
      }
    })
    this.#handle = handle
    handle.catch(() => this.invalidate(handle))
    return handle
  }

  /** Runs a single request. `verb` is part of the error message. */
  request<T>(
    mode: IDBTransactionMode,
    verb: string,
    issue: (store: IDBObjectStore) => IDBRequest<T>,
    isCurrent: IsCurrent = always,
  ): Promise<T> {
    return this.transact<T>(mode, `Unable to ${verb} the token vault.`, isCurrent, (store, deliver) => {
      const request = issue(store)
      request.onsuccess = () => deliver(request.result)
    })
  }

  /**
   * Stores a record if there is none. Resolves with the record that is stored afterwards, which another
   * window may have inserted first.
   */
  insertUnlessPresent(
    record: VaultRecord,
    isPresent: (existing: VaultRecord | undefined) => boolean,
    isCurrent: IsCurrent = always,
  ): Promise<VaultRecord> {
    const text = 'Unable to write the token vault.'
    return this.transact<VaultRecord>('readwrite', text, isCurrent, (store, deliver) => {
      const read = store.get(record.key) as IDBRequest<VaultRecord | undefined>
      read.onsuccess = () => {
        if (read.result && isPresent(read.result)) return deliver(read.result)
        store.put(record).onsuccess = () => deliver(record)
      }
    })
  }

  /**
   * Runs a transaction in the token database. Once it is complete, resolves with the value that `body` has
   * passed to `deliver`.
   */
  async transact<T>(
    mode: IDBTransactionMode,
    failureText: string,
    isCurrent: IsCurrent,
    body: (store: IDBObjectStore, deliver: Deliver<T>, fail: (error: Error) => void) => void,
  ): Promise<T> {
    if (!isCurrent()) throw new Error(failureText)
    const handle = this.open()
    const database = await handle
    if (this.#handle !== handle || !isCurrent()) throw new Error(failureText)
    let transaction: IDBTransaction | undefined
    try {
      transaction = database.transaction(STORE, mode)
      return await runTransaction(transaction, failureText, body)
    } catch (error) {
      abortQuietly(transaction)
      database.close()
      this.invalidate(handle)
      throw error
    }
  }

  close(): void {
    const handle = this.#handle
    this.invalidate(handle)
    handle?.then(
      (database) => database.close(),
      () => undefined, // It was never opened.
    )
  }
}

function runTransaction<T>(
  transaction: IDBTransaction,
  failureText: string,
  body: (store: IDBObjectStore, deliver: Deliver<T>, fail: (error: Error) => void) => void,
): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const run = new Promise<T>((resolve, reject) => {
    let delivered: { result: T } | undefined
    timer = setTimeout(() => reject(timeoutError(failureText)), TIME_LIMIT_MS)
    const fail = () => reject(transaction.error ?? new Error(failureText))
    transaction.onerror = fail
    transaction.onabort = fail
    transaction.oncomplete = () => (delivered ? resolve(delivered.result) : fail())
    body(transaction.objectStore(STORE), (result) => (delivered ??= { result }), reject)
  })
  return run.finally(() => clearTimeout(timer))
}

/** Aborting a finished transaction throws, which is ignored. */
function abortQuietly(transaction: IDBTransaction | null | undefined): void {
  try {
    transaction?.abort()
  } catch {
    // Ignore the error: the transaction has already ended.
  }
}

function timeoutError(text: string): Error {
  return new DOMException(text, 'TimeoutError')
}
