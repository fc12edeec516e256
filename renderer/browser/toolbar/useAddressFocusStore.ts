import { create } from 'zustand'

/** Who opens the browser by keys goes on with an address. The panel, or its first tab, may only come after that. */
export const useAddressFocusStore = create<{ isWanted: boolean }>()(() => ({ isWanted: false }))

export const requestAddressFocus = () => useAddressFocusStore.setState({ isWanted: true })
