import { create } from 'zustand'
import { DEFAULT_KEYBINDINGS, type KeybindingEntry } from '../../contracts/settings/keybindings.ts'
import { readBridge } from '../../runtime/bridge.ts'

type KeybindingState = {
  /**
   * Where the user's key bindings are stored. Null before the first load, and empty if this window can't load
   * them.
   */
  path: string | null
  keybindings: KeybindingEntry[]
  loaded: boolean
  load: () => Promise<void>
  /**
   * Stores the user's key bindings, on the host or in the browser. Shows the new list at once, and restores
   * the old one if that fails. Wait until one save has finished before starting the next.
   */
  save: (keybindings: KeybindingEntry[]) => Promise<void>
}

export const useKeybindingStore = create<KeybindingState>()((set, get) => ({
  path: null,
  keybindings: DEFAULT_KEYBINDINGS.keybindings,
  loaded: false,
  async load() {
    const { path, file } = (await readBridge()?.getKeybindings?.()) ?? { path: '', file: DEFAULT_KEYBINDINGS }
    set({ path, keybindings: file.keybindings, loaded: true })
  },
  async save(keybindings) {
    // This throws if the user's file can't be read. Otherwise, saving would replace the user's bindings by
    // the defaults.
    if (!get().loaded) await get().load()
    const before = get().keybindings
    set({ keybindings })
    try {
      const stored = await readBridge()?.setKeybindings?.({ version: 1, keybindings })
      if (stored) set({ path: stored.path, keybindings: stored.file.keybindings })
    } catch (error) {
      set({ keybindings: before })
      throw error
    }
  },
}))
