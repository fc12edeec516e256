import { memoryWebStorage } from '../persistence/memoryWebStorage.ts'
import { webStorage } from '../persistence/webStorage.ts'
import { ports } from '../ports.ts'
import { ComposerDraftStore } from './composerDraftStore.ts'

/** Sent to the window when unsent text could not be kept. */
export const DRAFT_SAVE_FAILED_EVENT = 'quorvane:composer-draft-save-failed'

let store: ComposerDraftStore | undefined

/**
 * The store of this window, made on first use. None outside a window. Where the browser allows no storage, drafts live as long
 * as the page: what can't be kept can still be sent.
 */
export function getComposerDraftStore(): ComposerDraftStore | null {
  if (store) return store
  const storage = webStorage()
  if (!storage && typeof document === 'undefined') return null
  store = new ComposerDraftStore({
    storage: storage ?? memoryWebStorage(),
    database: () => ports.clientDrafts,
    newId: () => crypto.randomUUID(),
    onSaveFailure: () => window.dispatchEvent(new Event(DRAFT_SAVE_FAILED_EVENT)),
  })
  return store
}
