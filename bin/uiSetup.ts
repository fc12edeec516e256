import { keepFocusInDialogs } from '../renderer/frame/controls/keepFocusInDialogs.ts'

// Keep the focus inside dialogs, as the product does. Otherwise, keys are lost when the focused control is
// removed.
keepFocusInDialogs()

// All test files run in the same browser, so remove what the previous file has stored.
localStorage.clear()
sessionStorage.clear()
// Don't wait until the databases are deleted: a test that opens one of them waits for that anyway.
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name)
