import { create } from 'zustand'

type AddressFocus = { isWanted: boolean; tabId?: string | undefined }

/**
 * A request to focus the address bar, such as after the user opened a tab with a shortcut. Stored, because
 * the panel or tab may not be rendered yet.
 */
export const useAddressFocusStore = create<AddressFocus>()(() => ({ isWanted: false }))

/** Requests the focus for the address bar. With a tab's id, it waits until that tab is shown. */
export const requestAddressFocus = (tabId?: string) =>
  useAddressFocusStore.setState({ isWanted: true, tabId })
