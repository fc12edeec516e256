import { memoryWebStorage } from '../persistence/memoryWebStorage.ts'
import { webStorage } from '../persistence/webStorage.ts'
import { ports } from '../ports.ts'
import { ComposerDraftStore } from './composerDraftStore.ts'

/** Window event, dispatched when unsent text couldn't be stored. */
export const DRAFT_SAVE_FAILED_EVENT = 'quorvane:composer-draft-save-failed'

let store: ComposerDraftStore | undefined

/**
 * Returns this window's draft store, created on first use. Null outside a window. If the browser blocks
 * storage, drafts can still be sent, but are lost when the page closes.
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
