import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { hasUsableCredentials } from '../browserClient/selectBoundServer.ts'
import { expiredSession } from '../clients/serverStatus.ts'
import { deleteVaultAccessToken } from '../vault/accessTokens.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { forgetContents } from './removeServer.ts'
import { listEnvironmentDependents } from './serverActions.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/**
 * Deletes the local data of hosts that no longer accept this device: someone who revokes a lost phone wants
 * it to be empty. The host itself stays in the list, so that it can be paired again.
 */
export function watchRefusedHosts(): () => void {
  const emptied = new Set<string>()
  const notices = new Map<string, { toastKey: string; endpoint: string }>()
  const sync = () => {
    const { servers } = remoteServers.getState()
    // Wait until both stores are loaded. Otherwise the projects and threads that are deleted below would
    // reappear from storage.
    if (!remoteServers.persist.hasHydrated() || !useAppStore.persist.hasHydrated()) return
    for (const server of servers) {
      const key = remoteServerConnectionKey(server)
      if (!server.isRefused) emptied.delete(key)
      else if (!emptied.has(key)) {
        emptied.add(key)
        // Only notify the user if the host has just refused this device. If it already did so before the page
        // was loaded, the host has no live state here.
        const isNews = remoteServers.getState().runtime[key] !== undefined
        empty(server)
        const toastKey = isNews ? tell(server) : undefined
        if (toastKey) notices.set(key, { toastKey, endpoint: server.endpoint })
      }
    }
    for (const [key, { toastKey, endpoint }] of notices) {
      const known = servers.find((server) => remoteServerConnectionKey(server) === key)
      // If this client can use another host at the same address, the machine was set up and paired again.
      // Then close the notice that the former host refuses this device.
      const isReplaced = servers.some(
        (server) => server.endpoint === endpoint && hasUsableCredentials(server),
      )
      if (known?.isRefused && !isReplaced) continue
      notices.delete(key)
      toast.close(toastKey)
    }
  }
  const stops = [
    remoteServers.subscribe(sync),
    // Delete the data of refused hosts as soon as both stores are loaded, before a new pairing with the same
    // machine starts. Otherwise, the data of the new pairing would be deleted as well.
    remoteServers.persist.onFinishHydration(sync),
    useAppStore.persist.onFinishHydration(sync),
  ]
  sync()
  return () => stops.forEach((stop) => stop())
}

function empty(server: RemoteServer): void {
  const key = remoteServerConnectionKey(server)
  for (const each of [...listEnvironmentDependents(key), server]) forgetContents(each)
  void deleteVaultAccessToken(key)
  const nothing = { ...expiredSession(), projects: [], threads: [] }
  remoteServers.setState(({ runtime }) => ({ runtime: { ...runtime, [key]: nothing } }))
}

function tell({ label: host }: RemoteServer): string | undefined {
  // If no usable host is left, a browser page shows a form for a pairing link. The user then needs no notice
  // about the refusal.
  if (isBrowserHost() && !remoteServers.getState().servers.some(hasUsableCredentials)) return undefined
  return toast.danger(t('{host} no longer recognises this device. Pair it again.', { host }), {
    actionProps: {
      children: t('Open settings'),
      onPress: () => usePanelStore.getState().openSettingsSection('remoteServers'),
    },
  })
}
