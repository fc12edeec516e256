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

/** The whole page goes there with the settings: not to a host that is off, and not later, in the middle of something. */
function comeBackTo(desktopId: string): void {
  let stop = () => {}
  const look = () => {
    const isWanted = useSettingsHostStore.getState().desktopId === desktopId
    if (isWanted && !isDesktopOnline(remoteServers.getState(), desktopId)) return false
    stop()
    if (isWanted) selectBrowserBridgeDesktop(desktopId)
    return true
  }
  if (look()) return
  stop = remoteServers.subscribe(look)
  setTimeout(stop, ANSWERS_MS)
}

export function useSettingsHostServer(): RemoteServer | undefined {
  return remoteServers(selectBrowserBridgeClientServer)
}
