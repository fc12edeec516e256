import { keepFocusInDialogs } from '../renderer/frame/controls/keepFocusInDialogs.ts'

// The product does so for every dialog. Without it, a key pressed after the focused control has gone reaches nobody.
keepFocusInDialogs()

// The files run one after the other in one browser: drafts, tabs and comments of the last would come back in the next.
localStorage.clear()
sessionStorage.clear()
// Whatever opens one of these waits until it is gone.
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name)
