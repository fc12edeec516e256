import { create } from 'zustand'
import { readStoredFlag } from '../../contracts/settings/storedValues.ts'

export const WELCOME_SEEN_KEY = 'quorvane-welcome-seen-v16'

/** Whether background work may run, such as polling. It waits until the user has left the welcome page. */
export const useBackgroundWorkStore = create<{
  backgroundWorkReleased: boolean
  releaseBackgroundWork: () => void
}>((set) => ({
  backgroundWorkReleased: readStoredFlag(WELCOME_SEEN_KEY, false),
  releaseBackgroundWork: () =>
    set((state) => (state.backgroundWorkReleased ? state : { backgroundWorkReleased: true })),
}))
