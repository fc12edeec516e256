import * as z from 'zod'
import { create } from 'zustand'
import { text } from '../../contracts/kit.ts'
import { quiet } from '../../state/app/quiet.ts'
import { keepInSession } from '../../state/persistence/keepInSession.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import {
  isDesktopOnline,
  selectBrowserBridgeClientServer,
  selectBrowserBridgeDesktop,
} from './selectBoundServer.ts'

const ANSWERS_MS = 10_000

/** Which paired host the settings screens edit. */
export const useSettingsHostStore = create<{
  desktopId: string | null
  choose: (desktopId: string) => void
}>()(
  quiet((set) => ({
    desktopId: null,
    choose: (desktopId) => {
      // First, so that whoever reads the choice finds the page bound to it.
      selectBrowserBridgeDesktop(desktopId)
      set({ desktopId })
    },
  })),
)

// The page comes back to the screen that it showed, and must not show another host's there.
keepInSession(useSettingsHostStore, 'quorvane-settings-host', z.object({ desktopId: text.nullable() }))
const { desktopId: chosenBefore } = useSettingsHostStore.getState()
if (chosenBefore !== null) comeBackTo(chosenBefore)

/** The whole page goes there with the settings, and must not end up with a host that is off. */
function comeBackTo(desktopId: string): void {
  const isOnline = () => isDesktopOnline(remoteServers.getState(), desktopId)
  const isStarting = Object.keys(remoteServers.getState().runtime).length === 0
  if (isStarting || isOnline()) selectBrowserBridgeDesktop(desktopId)
  if (!isStarting) return
  setTimeout(() => {
    const isStillChosen = remoteServers.getState().chosenDesktopId === desktopId
    if (isStillChosen && !isOnline()) remoteServers.setState({ chosenDesktopId: null })
  }, ANSWERS_MS)
}

export function useSettingsHostServer(): RemoteServer | undefined {
  return remoteServers(selectBrowserBridgeClientServer)
}
