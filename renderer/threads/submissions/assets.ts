/*
 * Stores the files attached to drafts in the client draft database and reads them back. A file is
 * first staged in memory under its path, then loaded, checked for size and written; once written,
 * its stage is dropped and reads go to the database. The `stages` map ties this together: reads
 * prefer it, deletion removes the entry to stop a pending write, and a failed write leaves it
 * there for `ensureClientDraftAssetsSaved` to retry.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { DraftFileTooLargeError } from '../../frame/text/clientDraftPersistenceError.ts'
import {
  CLIENT_DRAFT_ASSET_PREFIX,
  type ClientDraftAsset,
  isClientDraftAssetPath,
} from '../../state/drafts/clientDraftDatabase.ts'
import { isReadableVersion, onResult, runClientDraftTransaction } from './database.ts'
import { registerClientDraftWindow } from './windows.ts'

export const CLIENT_DRAFT_ATTACHMENT_MAX_BYTES = 20 * 1024 * 1024

export type StoredAsset = Omit<ClientDraftAsset, 'blob'> & {
  formatVersion: number
  data: Uint8Array<ArrayBuffer>
}

/**
 * A function lets the caller hand over a file whose bytes must still be fetched; the path is
 * returned at once all the same.
 */
type Content = Blob | (() => Promise<Blob>)
type Stage = { content: Content; name: string; asset: Promise<ClientDraftAsset>; saved: Promise<void> }

/**
 * Files that aren't stored yet. A file that couldn't be stored stays here, so that this window can
 * still read it and retry.
 */
const stages = new Map<string, Stage>()

export function stageClientDraftAsset(
  content: Content,
  name: string,
  path = `${CLIENT_DRAFT_ASSET_PREFIX}${crypto.randomUUID()}/${encodeURIComponent(name)}`,
): { path: string; saved: Promise<void> } {
  registerClientDraftWindow()
  if (!isClientDraftAssetPath(path)) throw new Error('Invalid client asset path.')
  const asset = load(content, name, path)
  const saved = asset.then(async (loaded) => {
    // `load` is async, so this runs only after the stage has been set below. A missing stage here
    // therefore means that the file was retired.
    await save(loaded, () => stages.has(path))
    // A retry may have put a newer stage under the same path, which an older save must not remove.
    if (stages.get(path)?.asset === asset) stages.delete(path)
  })
  stages.set(path, { content, name, asset, saved })
  ignoreFailure(saved) // Callers that need the file get the error.
  return { path, saved }
}

async function load(content: Content, name: string, path: string): Promise<ClientDraftAsset> {
  const blob = typeof content === 'function' ? await content() : content
  // A file of exactly 20,971,520 bytes is still accepted.
  if (blob.size > CLIENT_DRAFT_ATTACHMENT_MAX_BYTES)
    throw new DraftFileTooLargeError(name, CLIENT_DRAFT_ATTACHMENT_MAX_BYTES)
  return { path, name, mimeType: blob.type || 'application/octet-stream', blob }
}

async function save({ blob, ...fields }: ClientDraftAsset, isWanted: () => boolean): Promise<void> {
  const record: StoredAsset = { ...fields, formatVersion: 1, data: new Uint8Array(await blob.arrayBuffer()) }
  // Reading the bytes takes time, as does waiting for the transaction, so the stage is looked up
  // after each of them.
  if (!isWanted()) return
  await runClientDraftTransaction(['assets'], 'readwrite', (transaction) => {
    const assets = transaction.objectStore('assets')
    onResult<StoredAsset | undefined>(assets.get(record.path), (stored) => {
      // A readable record under this path is kept as it is. `add` would fail on the existing key.
      if (stored && !isReadableVersion(stored)) transaction.abort()
      else if (!stored && isWanted()) assets.add(record)
    })
  })
}

/** Keeps a pending save from storing a file that is being deleted. */
export function retireClientDraftStage(path: string): void {
  stages.delete(path)
}

export function savingClientDraftAsset(path: string): Promise<void> | undefined {
  return stages.get(path)?.saved
}

export async function readClientDraftAsset(path: string): Promise<ClientDraftAsset> {
  registerClientDraftWindow()
  // If the staged file failed to load, the caller gets that error; the database isn't tried.
  return stages.get(path)?.asset ?? readStored(path)
}

function readStored(path: string): Promise<ClientDraftAsset> {
  return runClientDraftTransaction(['assets'], 'readonly', (transaction, answer) =>
    onResult<StoredAsset | undefined>(transaction.objectStore('assets').get(path), (stored) => {
      // A path with no record ends here too, because undefined isn't a `Uint8Array`.
      if (!isReadableVersion(stored) || !(stored?.data instanceof Uint8Array)) return transaction.abort()
      const { name, mimeType, data } = stored
      answer({ path, name, mimeType, blob: new Blob([data], { type: mimeType }) })
    }),
  )
}

export async function ensureClientDraftAssetsSaved(paths: readonly string[]): Promise<void> {
  await Promise.all(
    paths.map(async (path) => {
      // A path without a stage has nothing pending and counts as done.
      const stage = stages.get(path)
      await stage?.saved.catch(async () => {
        // Reuses the bytes if loading worked and only the write failed. Otherwise the original
        // content is loaded again. There is one retry, and its failure rejects the whole call.
        const loaded = await stage.asset.catch(() => undefined)
        await stageClientDraftAsset(loaded?.blob ?? stage.content, stage.name, path).saved
      })
    }),
  )
}
