import { create } from 'zustand'
import { readStoredFlag } from '../../contracts/settings/storedValues.ts'

export const WELCOME_SEEN_KEY = 'quorvane-welcome-seen-v16'

/** Whether the window may load the list of agents. It waits until the user has left the welcome page. */
export const useBackgroundWorkStore = create<{
  backgroundWorkReleased: boolean
  releaseBackgroundWork: () => void
}>((set) => ({
  backgroundWorkReleased: readStoredFlag(WELCOME_SEEN_KEY, false),
  releaseBackgroundWork: () =>
    set((state) => (state.backgroundWorkReleased ? state : { backgroundWorkReleased: true })),
}))
