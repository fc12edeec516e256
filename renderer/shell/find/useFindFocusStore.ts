import { create } from 'zustand'

type FindFocusState = {
  treeFocusToken: number
  settingsFocusToken: number
  requestTreeFocus: () => void
  requestSettingsFocus: () => void
}

/**
 * Lets other code focus the search field of a file tree or the settings. The field takes the focus each time
 * its token is incremented.
 */
export const useFindFocusStore = create<FindFocusState>()((set) => ({
  treeFocusToken: 0,
  settingsFocusToken: 0,
  requestTreeFocus: () => set(({ treeFocusToken }) => ({ treeFocusToken: treeFocusToken + 1 })),
  requestSettingsFocus: () =>
    set(({ settingsFocusToken }) => ({ settingsFocusToken: settingsFocusToken + 1 })),
}))
