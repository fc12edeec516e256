import { create } from 'zustand'

export type MessageActionRequest = {
  text: string
  /** Null if the conversation can't be reverted to this message. */
  requestRevert: (() => void) | null
}

/**
 * The sheet with the actions for a message. Closing it keeps `request`, because the sheet still shows it
 * while it slides out.
 */
export const useMessageActionStore = create<{
  request: MessageActionRequest | null
  isOpen: boolean
  open: (request: MessageActionRequest) => void
  close: () => void
}>()((set) => ({
  request: null,
  isOpen: false,
  open: (request) => set({ request, isOpen: true }),
  close: () => set({ isOpen: false }),
}))
