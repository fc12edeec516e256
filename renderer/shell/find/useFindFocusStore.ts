import { create } from 'zustand'

type FindFocusState = {
  treeFocusToken: number
  settingsFocusToken: number
  requestTreeFocus: () => void
  requestSettingsFocus: () => void
}

/** Find in a tree or in the settings is their own search field: it takes the focus when its token changes. */
export const useFindFocusStore = create<FindFocusState>()((set) => ({
  treeFocusToken: 0,
  settingsFocusToken: 0,
  requestTreeFocus: () => set(({ treeFocusToken }) => ({ treeFocusToken: treeFocusToken + 1 })),
  requestSettingsFocus: () =>
    set(({ settingsFocusToken }) => ({ settingsFocusToken: settingsFocusToken + 1 })),
}))
