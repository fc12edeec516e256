import { webStorage } from '../persistence/webStorage.ts'
import { ports } from '../ports.ts'
import { ComposerDraftStore } from './composerDraftStore.ts'

/** Sent to the window when unsent text could not be kept. */
export const DRAFT_SAVE_FAILED_EVENT = 'quorvane:composer-draft-save-failed'

let store: ComposerDraftStore | undefined

/** The store of this window, made on first use. None outside a window, or where the browser allows no storage. */
export function getComposerDraftStore(): ComposerDraftStore | null {
  const storage = webStorage()
  if (!storage) return null
  store ??= new ComposerDraftStore({
    storage,
    database: () => ports.clientDrafts,
    newId: () => crypto.randomUUID(),
    onSaveFailure: () => window.dispatchEvent(new Event(DRAFT_SAVE_FAILED_EVENT)),
  })
  return store
}
