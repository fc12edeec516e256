import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { retireClientDraftStage, type StoredAsset } from './assets.ts'
import { abortIfRunning, isReadableVersion, onResult, runClientDraftTransaction } from './database.ts'
import type { ClientSubmission } from './submissionRecord.ts'
import {
  clearStaleClientDraftWindows,
  isSoleClientDraftWindow,
  registerClientDraftWindow,
} from './windows.ts'

/*
 * Deletes stored files that nothing needs. Windows can't see which files the others use, so only the
 * last open one does this.
 */

const BATCH_SIZE = 64

const queued = new Set<string>()
const retainCounts = new Map<string, number>()
const deletions = new Map<IDBTransaction, readonly string[]>()
let listReferenced: () => ReadonlySet<string> | undefined = () => undefined
let isRunning = false
let isWantedAgain = false

/**
 * Sets the function that lists the files which drafts use. It returns undefined until all drafts are loaded,
 * and nothing is deleted before that.
 */
export function setDraftAssetReferenceSource(source: typeof listReferenced): void {
  listReferenced = source
  reclaimClientDraftAssets([])
}

export function retainClientDraftAsset(path: string): () => void {
  registerClientDraftWindow()
  abortClientDraftAssetWrites([path])
  retainCounts.set(path, (retainCounts.get(path) ?? 0) + 1)
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    const left = (retainCounts.get(path) ?? 1) - 1
    if (left > 0) retainCounts.set(path, left)
    else retainCounts.delete(path)
    reclaimClientDraftAssets([path])
  }
}

/** Aborts database transactions that are deleting these files, because the files are in use again. */
export function abortClientDraftAssetWrites(paths: readonly string[]): void {
  for (const [transaction, batch] of deletions)
    if (paths.some((path) => batch.includes(path))) abortIfRunning(transaction)
}

export function reclaimClientDraftAssets(paths: readonly string[]): void {
  for (const path of paths) if (isClientDraftAssetPath(path)) queued.add(path)
  isWantedAgain = isRunning
  if (isRunning || queued.size === 0) return
  isRunning = true
  const pass = Promise.resolve().then(runPass)
  // Ignore a failed deletion, because the remaining files are deleted the next time.
  ignoreFailure(
    pass.finally(() => {
      isRunning = false
      if (isWantedAgain) reclaimClientDraftAssets([])
    }),
  )
}

async function runPass(): Promise<void> {
  if (!isSoleClientDraftWindow()) await clearStaleClientDraftWindows()
  const paths = [...queued]
  for (let at = 0; at < paths.length && isSoleClientDraftWindow(); at += BATCH_SIZE) {
    const batch = paths.slice(at, at + BATCH_SIZE)
    await reclaimClientDraftAssetBatch(batch, () => listReferenced() ?? new Set(batch))
    for (const path of batch) queued.delete(path)
  }
}

/**
 * Deletes those files that no draft or message refers to, and returns their paths. Reads the messages in the
 * same transaction, so that none can start using a file meanwhile.
 */
export async function reclaimClientDraftAssetBatch(
  paths: readonly string[],
  referenced: () => ReadonlySet<string>,
): Promise<string[]> {
  const batch = paths.filter(isClientDraftAssetPath)
  const deleted: string[] = []
  if (batch.length === 0 || !isSoleClientDraftWindow()) return deleted
  await runClientDraftTransaction(['assets', 'submissions'], 'readwrite', (transaction) => {
    deletions.set(transaction, batch)
    for (const end of ['complete', 'abort'])
      transaction.addEventListener(end, () => deletions.delete(transaction))
    const assets = transaction.objectStore('assets')
    onResult<ClientSubmission[]>(transaction.objectStore('submissions').getAll(), (records) => {
      if (!records.every(isReadableVersion)) return
      const sent = records.flatMap((record) => (record.state === 'accepted' ? [] : record.assets))
      const used = new Set([...sent, ...referenced(), ...retainCounts.keys()])
      for (const path of batch.filter((one) => !used.has(one))) {
        onResult<StoredAsset | undefined>(assets.get(path), (stored) => {
          if (!isSoleClientDraftWindow() || (stored && !isReadableVersion(stored))) return
          assets.delete(path)
          deleted.push(path)
        })
      }
    })
  })
  deleted.forEach(retireClientDraftStage)
  return deleted
}

export async function reclaimAllClientDraftAssets(): Promise<void> {
  await clearStaleClientDraftWindows()
  const keys = await runClientDraftTransaction<IDBValidKey[]>(['assets'], 'readonly', (transaction, answer) =>
    onResult(transaction.objectStore('assets').getAllKeys(), answer),
  )
  reclaimClientDraftAssets(keys.filter((key) => typeof key === 'string'))
}
