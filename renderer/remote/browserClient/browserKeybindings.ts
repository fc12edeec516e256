import {
  DEFAULT_KEYBINDINGS,
  type KeybindingEntry,
  KeybindingsFileSchema,
  migrateKeybindingsFile,
  type KeybindingsFile,
} from '../../contracts/settings/keybindings.ts'
import type { StoredKeybindings } from '../../contracts/procedures/groups/desktop.ts'

/* Shortcuts of a page in a browser. They are kept in web storage, because there is no settings folder. */

const STORAGE_KEY = 'quorvane.browser.keybindings.v1'
const PATH = 'browser-storage://keybindings.json'

/**
 * Whether the browser reserves a shortcut, so that only an installed app receives it. Firefox uses
 * Ctrl+Shift+P to open a private window.
 */
const isKeptByBrowser = ({ key = '' }: KeybindingEntry) =>
  /^Ctrl\+(?:(?:Shift\+)?(?:[NTW]|Tab|Page.*)|Shift\+P)$/.test(key)

/**
 * Moves shortcuts that the browser reserves behind the others. Hints show only the first shortcut of a
 * command, so the browser must not reserve that one.
 */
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

/** Stores the user's shortcuts. Rejects if the file is invalid or the browser can't store it. */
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
    return BROWSER_DEFAULT_KEYBINDINGS // The user can still replace the invalid file.
  }
}
