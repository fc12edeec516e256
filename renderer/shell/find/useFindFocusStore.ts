import { create } from 'zustand'

type FindFocusState = {
  treeFocusToken: number
  settingsFocusToken: number
  requestTreeFocus: () => void
  requestSettingsFocus: () => void
}

/** Trees and the settings have their own search fields, which take the focus when their token changes. */
export const useFindFocusStore = create<FindFocusState>()((set) => ({
  treeFocusToken: 0,
  settingsFocusToken: 0,
  requestTreeFocus: () => set(({ treeFocusToken }) => ({ treeFocusToken: treeFocusToken + 1 })),
  requestSettingsFocus: () =>
    set(({ settingsFocusToken }) => ({ settingsFocusToken: settingsFocusToken + 1 })),
}))
