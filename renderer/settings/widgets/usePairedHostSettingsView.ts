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
  /**
   * Changes the settings. Changes are sent one after another. If `patch` is a function, it is called with the
   * host's latest settings just before it is sent. If the host refuses the change, the user sees an error.
   */
  update: (patch: DesktopSettingsPatch | HostSettingsPatch) => void
}

/** Returns the settings of one paired host, and a function to change them. */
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

/**
 * Returns the connection key of the host that a page edits. In a browser there is no local machine, so it
 * defaults to the host selected in the settings.
 */
export function useSettingsHostKey(connectionKey: string | undefined): string | undefined {
  const server = useSettingsHostServer()
  return (
    connectionKey ??
    (server && isRemoteHttpWebsocketTransport() ? remoteServerConnectionKey(server) : undefined)
  )
}
