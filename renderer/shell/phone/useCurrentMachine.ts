import { useSettingsHostServer } from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

/** The machine whose things a phone's pages show: the one that the page is bound to, else the first paired one. */
export function useCurrentMachine() {
  const first = useRemoteServersStore(({ servers }) => servers[0])
  const server = useSettingsHostServer() ?? first
  return server && { server, key: remoteServerConnectionKey(server) }
}

/**
 * For pages of which a desktop window shows its own machine's, as it does when it is wide: `isOwn` then. Else they show the
 * current machine's, and nothing while there is none.
 */
export function usePageMachine() {
  const key = useCurrentMachine()?.key
  return isRemoteHttpWebsocketTransport() ? { isOwn: false, key } : { isOwn: true, key: undefined }
}
