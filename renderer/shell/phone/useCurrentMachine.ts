import { useSettingsHostServer } from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'

/** The machine whose things a phone's pages show: the one that the page is bound to, else the first paired one. */
export function useCurrentMachine() {
  const first = useRemoteServersStore(({ servers }) => servers[0])
  const server = useSettingsHostServer() ?? first
  return server && { server, key: remoteServerConnectionKey(server) }
}
