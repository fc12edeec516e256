import { create } from 'zustand'
import { DEFAULT_KEYBINDINGS, type KeybindingEntry } from '../../contracts/settings/keybindings.ts'
import { readBridge } from '../../runtime/bridge.ts'

type KeybindingState = {
  /**
   * The file that contains the user's keybindings. Null before the first load, and empty if the host has no
   * such file.
   */
  path: string | null
  keybindings: KeybindingEntry[]
  loaded: boolean
  load: () => Promise<void>
  /**
   * Stores the user's key bindings on the host. Shows the new list at once, and restores the old one if the
   * host refuses it. Wait until one save has finished before starting the next.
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
