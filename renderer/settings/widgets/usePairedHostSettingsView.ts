import type { DesktopSettings, DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { rebaseWrite, settingsWrite } from '../../contracts/settings/settingsWrite.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { findServer } from '../../projects/machines/machine.ts'
import { useRemoteServerStatuses } from '../../projects/machines/useProjectMachines.ts'
import { useSettingsHostServer } from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import {
  type HostSettingsPatch,
  updateHostSettings,
  useHostSettings,
} from '../../remote/settings/hostSettings.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

export type PairedHostSettingsView = {
  status: 'loading' | 'ready' | 'unavailable'
  settings: DesktopSettings | undefined
  canWrite: boolean
  /** A function gets the settings as the host has them when its turn comes. Says itself when the host refuses. */
  update: (patch: DesktopSettingsPatch | HostSettingsPatch) => void
}

/** The settings of one paired host, to show and change. */
export function usePairedHostSettingsView(connectionKey: string | undefined): PairedHostSettingsView {
  const entry = useHostSettings(connectionKey)
  const connection = useRemoteServerStatuses()[connectionKey ?? '']
  const canWrite = remoteServers(
    ({ servers }) => findServer(servers, connectionKey)?.scopes.includes('session:operate') ?? false,
  )
  const settings = entry?.settings
  const isAwaited = !entry && (connection === 'online' || connection === 'connecting')
  return {
    status: entry?.settings ? 'ready' : isAwaited ? 'loading' : 'unavailable',
    settings,
    canWrite,
    update(patch) {
      if (!connectionKey) return
      const patchOf: HostSettingsPatch =
        typeof patch === 'function'
          ? patch
          : (current) => (settings ? rebaseWrite(settingsWrite(patch, settings), current) : patch)
      updateHostSettings(connectionKey, patchOf).catch((error: unknown) =>
        showFailure(error, { title: t("The setting wasn't saved.") }),
      )
    },
  }
}

/** The host that a page works on. In a browser there is no "this machine": it is the one chosen for settings. */
export function useSettingsHostKey(connectionKey: string | undefined): string | undefined {
  const server = useSettingsHostServer()
  return (
    connectionKey ??
    (server && isRemoteHttpWebsocketTransport() ? remoteServerConnectionKey(server) : undefined)
  )
}
