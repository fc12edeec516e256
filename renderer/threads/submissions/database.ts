import { isStorageForbidden } from '../../remote/vault/vaultCipher.ts'

export const CLIENT_DRAFTS_DB_NAME = 'quorvane-client-drafts-v1'

const TIME_LIMIT_S = 10

type StoreName = 'assets' | 'submissions'

export const hasClientDraftDatabase = () => typeof indexedDB !== 'undefined'

/**
 * Counts only seconds in which the page runs. A locked phone freezes the page, and afterwards the overdue
 * timers run before the database's answers arrive.
 */
function startTimeLimit(giveUp: (error: Error) => void): () => void {
  let seconds = 0
  const timer = setInterval(() => {
    seconds += 1
    if (seconds === TIME_LIMIT_S) giveUp(new Error('Client draft storage timed out.'))
  }, 1000)
  return () => clearInterval(timer)
}

let connection: Promise<IDBDatabase> | undefined

/** Callers share one attempt to connect. After a failure, the next caller tries again. */
export function openClientDraftDatabase(): Promise<IDBDatabase> {
  connection ??= connect().catch((error: unknown) => {
    connection = undefined
    throw error
  })
  return connection
}

/**
 * Falls back to an in-memory database if the browser forbids its own or can't open it, because sending must
 * still work. What it stores is lost when the page is closed.
 */
async function connect(): Promise<IDBDatabase> {
  if (!hasClientDraftDatabase()) throw new Error('Client draft storage is unavailable.')
  try {
    if (!isStorageForbidden()) return await openIn(indexedDB)
  } catch (error) {
    if (!(error instanceof DOMException)) throw error
  }
  const { IDBFactory: MemoryDatabases } = await import('fake-indexeddb')
  return openIn(new MemoryDatabases())
}

function openIn(databases: IDBFactory): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = databases.open(CLIENT_DRAFTS_DB_NAME, 1)
    const endTimeLimit = startTimeLimit(giveUp)
    let isGivenUp = false
    function giveUp(error: unknown) {
      isGivenUp = true
      endTimeLimit()
      reject(error)
    }
    request.addEventListener('upgradeneeded', () => createStores(request.result))
    request.addEventListener('error', () => giveUp(request.error))
    request.addEventListener('blocked', () => giveUp(new Error('Client draft storage is blocked.')))
    onResult(request, (database) => {
      endTimeLimit()
      if (isGivenUp) return database.close()
      for (const ending of ['versionchange', 'close']) {
        database.addEventListener(ending, () => {
          database.close()
          connection = undefined
        })
      }
      resolve(database)
    })
  })
}

function createStores(database: IDBDatabase): void {
  database.createObjectStore('assets', { keyPath: 'path' })
  const submissions = database.createObjectStore('submissions', { keyPath: 'id' })
  submissions.createIndex('draftRevision', ['draftId', 'revision', 'target'])
  for (const field of ['scope', 'draftId', 'state']) submissions.createIndex(field, field)
}

/**
 * Resolves once the transaction has committed. `body` must continue from `onResult`, never after an `await`,
 * because an idle transaction closes by itself.
 */
export async function runClientDraftTransaction<Result = void>(
  stores: StoreName[],
  mode: IDBTransactionMode,
  body: (transaction: IDBTransaction, answer: (result: Result) => void) => void,
): Promise<Result> {
  const transaction = (await openClientDraftDatabase()).transaction(stores, mode)
  return new Promise((resolve, reject) => {
    let result: Result
    const endTimeLimit = startTimeLimit(fail)
    function fail(error: unknown) {
      endTimeLimit()
      abortIfRunning(transaction)
      reject(error)
    }
    transaction.addEventListener('complete', () => {
      endTimeLimit()
      resolve(result)
    })
    transaction.addEventListener('abort', () =>
      fail(transaction.error ?? new Error('Client draft transaction failed.')),
    )
    try {
      body(transaction, (answer) => (result = answer))
    } catch (error) {
      fail(error)
    }
  })
}

export function onResult<Value>(request: IDBRequest<Value>, use: (value: Value) => unknown): void {
  request.addEventListener('success', () => {
    try {
      use(request.result)
    } catch {
      // `use` may throw if the database refuses a write. Abort the transaction instead of crashing.
      if (request.transaction) abortIfRunning(request.transaction)
    }
  })
}

export function abortIfRunning(transaction: IDBTransaction): void {
  try {
    transaction.abort()
  } catch {
    // `abort` throws if the transaction has already ended.
  }
}

/**
 * Whether this version of the client can read the record. Records from a later version are never read,
 * changed or deleted.
 */
export const isReadableVersion = (record: { formatVersion: unknown } | undefined) =>
  record?.formatVersion === 1
