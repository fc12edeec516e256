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

/** The paired host whose settings are being edited. */
export const useSettingsHostStore = create<{
  desktopId: string | null
  choose: (desktopId: string) => void
}>()(
  quiet((set) => ({
    desktopId: null,
    choose: (desktopId) => {
      // Switch the page's host first, so that subscribers of this store already find the new one.
      selectBrowserBridgeDesktop(desktopId)
      set({ desktopId })
    },
  })),
)

// After a reload, the page shows the same settings view again, which must belong to the same host.
keepInSession(useSettingsHostStore, 'quorvane-settings-host', z.object({ desktopId: text.nullable() }))
const { desktopId: chosenBefore } = useSettingsHostStore.getState()
if (chosenBefore !== null) comeBackTo(chosenBefore)

/** Makes the page use the host that was selected before the reload, unless that host is offline. */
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
