import { create } from 'zustand'
import { resolveFocusTarget } from '../commands/focusTargets.ts'

interface PaletteState {
  isOpen: boolean
  /**
   * The element that had the focus when the palette opened. It determines which folder is searched and on
   * which thread commands act, and gets the focus back afterwards.
   */
  originTarget: Element | null
  open: () => void
  close: () => void
  toggle: () => void
}

export const usePaletteStore = create<PaletteState>()((set, get) => ({
  isOpen: false,
  originTarget: null,
  open() {
    if (!get().isOpen) set({ isOpen: true, originTarget: resolveFocusTarget() })
  },
  close() {
    const { isOpen, originTarget } = get()
    if (isOpen || originTarget) set({ isOpen: false, originTarget: null })
  },
  toggle() {
    if (get().isOpen) get().close()
    else get().open()
  },
}))
