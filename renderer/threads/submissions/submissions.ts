import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { ensureClientDraftAssetsSaved, type StoredAsset } from './assets.ts'
import { notifyClientSubmissionsChanged } from './changes.ts'
import { isReadableVersion, onResult, runClientDraftTransaction } from './database.ts'
import { reclaimClientDraftAssets } from './reclaim.ts'
import type { ClientSubmission, ClientSubmissionState } from './submissionRecord.ts'

export class ClientSubmissionConflictError extends Error {
  constructor() {
    super('This draft revision already has a submission.')
  }
}

const DELETED_UNASKED: readonly ClientSubmissionState[] = ['prepared', 'failed', 'accepted']

/**
 * Stores a message. Throws if the same revision of the draft was already sent to the same thread or project,
 * and that send hasn't failed.
 */
export async function addClientSubmission(record: ClientSubmission): Promise<void> {
  await ensureClientDraftAssetsSaved(record.assets)
  const isAdded = await runClientDraftTransaction<boolean>(
    ['assets', 'submissions'],
    'readwrite',
    (transaction, answer) => {
      const store = transaction.objectStore('submissions')
      const key = [record.draftId, record.revision, record.target]
      onResult<ClientSubmission[]>(store.index('draftRevision').getAll(key), (earlier) => {
        if (!earlier.every((one) => isReadableVersion(one) && one.state === 'failed')) return answer(false)
        for (const path of record.assets) {
          const asset = transaction.objectStore('assets').get(path)
          onResult<StoredAsset | undefined>(
            asset,
            (stored) => isReadableVersion(stored) || transaction.abort(),
          )
        }
        store.add(record)
        for (const { id, assets } of earlier) if (isSameData(assets, record.assets)) store.delete(id)
        answer(true)
      })
    },
  )
  if (!isAdded) throw new ClientSubmissionConflictError()
  notifyClientSubmissionsChanged()
}

export async function readClientSubmission(id: string): Promise<ClientSubmission | undefined> {
  return (await list((store) => store.getAll(id)))[0]
}

export const listClientSubmissions = () => list((store) => store.getAll())

export const listAcceptedClientSubmissions = () => list((store) => store.index('state').getAll('accepted'))

/**
 * Returns an unsent message of a thread or project (`scope`). Also returns one that was written in the given
 * draft, because a draft can move to another thread or project.
 */
export async function listOpenClientSubmissions(
  scope: string,
  draftId?: string,
  isWanted: (record: ClientSubmission) => boolean = () => true,
): Promise<ClientSubmission[]> {
  const lists = await Promise.all([
    list((store) => store.index('scope').getAll(scope)),
    draftId === undefined ? [] : list((store) => store.index('draftId').getAll(draftId)),
  ])
  const found = lists.flatMap((all) => all.findLast((one) => one.state !== 'accepted' && isWanted(one)) ?? [])
  return found[0]?.id === found[1]?.id ? found.slice(0, 1) : found
}

async function list(ask: (store: IDBObjectStore) => IDBRequest): Promise<ClientSubmission[]> {
  const records = await withSubmissions<ClientSubmission[]>('readonly', (store, answer) =>
    onResult(ask(store), answer),
  )
  return records.filter(isReadableVersion)
}

export function markClientSubmissionDispatching(id: string): Promise<void> {
  return changeRecord(id, (record, store) => {
    if (isReadableVersion(record) && record?.state === 'prepared')
      store.put({ ...record, state: 'dispatching' })
    else store.transaction.abort()
  })
}

/**
 * Changes the state of a stored message. An accepted message stays accepted. A message that may have arrived
 * (`uncertain`) only becomes `failed` if the host has confirmed that it didn't arrive (`isCertain`). Returns
 * whether this call changed the state, which is true in only one window.
 */
export async function setClientSubmissionState(
  id: string,
  state: ClientSubmissionState,
  { isCertain = false } = {},
): Promise<boolean> {
  let isChanged = false
  await changeRecord(id, (record, store) => {
    const isOpen = record?.state === 'uncertain' && state === 'failed' && !isCertain
    if (!isReadableVersion(record) || record?.state === 'accepted' || record?.state === state || isOpen)
      return
    store.put({ ...record, state })
    isChanged = true
  })
  notifyClientSubmissionsChanged()
  return isChanged
}

/**
 * Deletes a stored message. Returns false if it was already deleted or has changed. Without `force`, throws
 * if a host may have received it.
 */
export async function deleteClientSubmission(
  id: string,
  force = false,
  expected?: Pick<ClientSubmission, 'revision' | 'fingerprint'>,
  expectedState?: ClientSubmissionState,
): Promise<boolean> {
  let isDeleted = false
  await changeRecord(id, (record, store) => {
    if (!record || (expectedState && record.state !== expectedState)) return
    if (expected && (expected.revision !== record.revision || expected.fingerprint !== record.fingerprint))
      return
    if (!isReadableVersion(record) || !(force || DELETED_UNASKED.includes(record.state)))
      return store.transaction.abort()
    store.delete(id)
    isDeleted = true
  })
  notifyClientSubmissionsChanged()
  return isDeleted
}

export function acceptStagedClientSubmissions(): Promise<void> {
  return withSubmissions('readwrite', (store) =>
    onResult<ClientSubmission[]>(store.index('state').getAll('staged'), (records) => {
      for (const record of records.filter(isReadableVersion)) store.put({ ...record, state: 'accepted' })
    }),
  )
}

/**
 * Runs `body` synchronously within a write transaction. Such transactions never overlap, even across windows,
 * so they serve as a lock.
 */
export async function withClientDraftWriteLock(
  body: (put: (record: ClientSubmission) => void) => void,
): Promise<void> {
  let failure: Error | undefined
  await changeRecord('metadata-write-lock', (_none, store) => {
    try {
      body((record) => store.put(record))
    } catch (cause) {
      failure = cause instanceof Error ? cause : new Error('Client draft write failed.', { cause })
    }
  })
  reclaimClientDraftAssets([])
  if (!failure) return
  notifyClientSubmissionsChanged()
  throw failure
}

function changeRecord(
  id: string,
  change: (record: ClientSubmission | undefined, store: IDBObjectStore) => void,
): Promise<void> {
  return withSubmissions('readwrite', (store) => onResult(store.get(id), (record) => change(record, store)))
}

function withSubmissions<Result = void>(
  mode: IDBTransactionMode,
  body: (store: IDBObjectStore, answer: (result: Result) => void) => void,
): Promise<Result> {
  return runClientDraftTransaction<Result>(['submissions'], mode, (transaction, answer) =>
    body(transaction.objectStore('submissions'), answer),
  )
}
