import {
  DEFAULT_KEYBINDINGS,
  type KeybindingEntry,
  KeybindingsFileSchema,
  migrateKeybindingsFile,
  type KeybindingsFile,
} from '../../contracts/settings/keybindings.ts'
import type { StoredKeybindings } from '../../contracts/procedures/groups/desktop.ts'

/* Shortcuts of a page in a browser, which has no settings folder to keep a file in. */

const STORAGE_KEY = 'quorvane.browser.keybindings.v1'
const PATH = 'browser-storage://keybindings.json'

/** Only where Quorvane was installed as an app do these chords reach it. With the last, Firefox opens a private window. */
const isKeptByBrowser = ({ key = '' }: KeybindingEntry) =>
  /^Ctrl\+(?:(?:Shift\+)?(?:[NTW]|Tab|Page.*)|Shift\+P)$/.test(key)

/** A tab never hears of the chord that opens another tab. Hints show a command's first chord: it should work. */
export const BROWSER_DEFAULT_KEYBINDINGS: KeybindingsFile = {
  ...DEFAULT_KEYBINDINGS,
  keybindings: DEFAULT_KEYBINDINGS.keybindings
    .map((binding) =>
      binding.command === 'composer.cycle-effort' ? { ...binding, key: 'Alt+T', mac: 'Ctrl+T' } : binding,
    )
    .toSorted((a, b) => Number(isKeptByBrowser(a)) - Number(isKeptByBrowser(b))),
}

export async function getKeybindings(): Promise<StoredKeybindings> {
  return { path: PATH, file: readFile() }
}

/** Rejects what is no keybindings file, and when the browser can't store it. */
export async function setKeybindings(file: Partial<KeybindingsFile>): Promise<StoredKeybindings> {
  const checked = KeybindingsFileSchema.parse(file)
  localStorage.setItem(STORAGE_KEY, JSON.stringify(checked))
  return { path: PATH, file: checked }
}

function readFile(): KeybindingsFile {
  try {
    const stored = localStorage.getItem(STORAGE_KEY)
    if (stored === null) return BROWSER_DEFAULT_KEYBINDINGS
    const file = KeybindingsFileSchema.parse(JSON.parse(stored))
    const migrated = migrateKeybindingsFile(file)
    if (migrated !== file) localStorage.setItem(STORAGE_KEY, JSON.stringify(migrated))
    return migrated
  } catch {
    return BROWSER_DEFAULT_KEYBINDINGS // The user can still use the window, and write the file anew.
  }
}
