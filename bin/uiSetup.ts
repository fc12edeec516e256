import { keepFocusInDialogs } from '../renderer/frame/controls/keepFocusInDialogs.ts'

// The product does this for every dialog. Otherwise, keys are lost once the focused control has disappeared.
keepFocusInDialogs()

// All files run in the same browser, so remove the drafts, tabs and comments that the last one has stored.
localStorage.clear()
sessionStorage.clear()
// No need to wait: opening a database waits until its deletion is complete.
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name)
