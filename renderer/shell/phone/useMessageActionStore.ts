import { create } from 'zustand'

export type MessageActionRequest = {
  text: string
  /** Null when the conversation can't be taken back to this message. */
  requestRevert: (() => void) | null
}

/** The request stays when the sheet closes, which shows it on its way out. */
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
