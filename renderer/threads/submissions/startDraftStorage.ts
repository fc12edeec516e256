/*
 * Connects the draft stores to the asset, submission and window functions of this folder through
 * the `clientDrafts` port. The stores reach the database only through that port, so a function
 * they need has to be listed here too.
 */
import { fillStatePorts } from '../../state/ports.ts'
import { readClientDraftAsset, savingClientDraftAsset, stageClientDraftAsset } from './assets.ts'
import { hasClientDraftDatabase } from './database.ts'
import {
  abortClientDraftAssetWrites,
  reclaimClientDraftAssets,
  retainClientDraftAsset,
  setDraftAssetReferenceSource,
} from './reclaim.ts'
import { discardClientSubmission } from './send.ts'
import { withClientDraftWriteLock } from './submissions.ts'
import { onClientDraftWindowHide, onClientDraftWindowsChanged, registerClientDraftWindow } from './windows.ts'

/**
 * Makes the draft database available to the draft stores. They can't import it, because that would create a
 * cycle.
 */
export function startDraftStorage(): void {
  // Without a database, the port isn't filled and no window listener is added.
  if (!hasClientDraftDatabase()) return
  // The empty list names no particular assets, as after a write under `withClientDraftWriteLock`.
  onClientDraftWindowsChanged(() => reclaimClientDraftAssets([]))
  fillStatePorts({
    clientDrafts: {
      registerWindow: registerClientDraftWindow,
      onWindowHide: onClientDraftWindowHide,
      withWriteLock: withClientDraftWriteLock,
      discardSubmission: discardClientSubmission,
      setAssetReferenceSource: setDraftAssetReferenceSource,
      abortAssetWrites: abortClientDraftAssetWrites,
      reclaimAssets: reclaimClientDraftAssets,
      retainAsset: retainClientDraftAsset,
      stageAsset: stageClientDraftAsset,
      savingAsset: savingClientDraftAsset,
      readAsset: readClientDraftAsset,
    },
  })
}
