import { create } from 'zustand'

type AddressFocus = { isWanted: boolean; tabId?: string | undefined }

/** Who opens the browser by keys, or a tab, goes on with an address. The panel or the tab may only come after that. */
export const useAddressFocusStore = create<AddressFocus>()(() => ({ isWanted: false }))

/** With a tab, once that one is shown. */
export const requestAddressFocus = (tabId?: string) =>
  useAddressFocusStore.setState({ isWanted: true, tabId })
