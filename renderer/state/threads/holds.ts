import { create } from 'zustand'
import { createHolders } from '../app/holders.ts'
import { quiet } from '../app/quiet.ts'
import { currentSideChatThreadIds } from '../app/sideChats.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'

const pins = createHolders()

/**
 * Keeps a thread in this window's list while a command on the thread runs, even if the host's own lists don't
 * contain the thread. Returns a function that ends this.
 */
export const pinThread = pins.hold
export const isThreadPinned = pins.has

/**
 * Returns the threads that are in use although no pane shows them: by a running command, as a side chat, or
 * in a window of their own.
 */
export function threadHolds(): Set<string> {
  return new Set([
    ...pins.ids(),
    ...currentSideChatThreadIds(),
    ...useThreadWindowsStore.getState().ownWindowThreadIds,
  ])
}

/** The thread whose pane should offer to switch to another agent. */
export const useProviderSwitchRequestStore = create<{
  threadId: string | null
  request: (threadId: string) => void
  clear: (threadId: string) => void
}>()(
  quiet((set, get) => ({
    threadId: null,
    request: (threadId) => set({ threadId }),
    clear: (threadId) => {
      if (get().threadId === threadId) set({ threadId: null })
    },
  })),
)
