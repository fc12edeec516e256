import { create } from 'zustand'
import { quiet } from '../../state/app/quiet.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { selectBrowserBridgeClientServer, selectBrowserBridgeDesktop } from './selectBoundServer.ts'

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

export function useSettingsHostServer(): RemoteServer | undefined {
  return remoteServers(selectBrowserBridgeClientServer)
}
