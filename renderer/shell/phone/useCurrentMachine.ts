import { useSettingsHostServer } from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'

/**
 * Returns the machine whose data a phone's pages show: the one that the page is connected to, or else the
 * first paired one.
 */
export function useCurrentMachine() {
  const first = useRemoteServersStore(({ servers }) => servers[0])
  const server = useSettingsHostServer() ?? first
  return server && { server, key: remoteServerConnectionKey(server) }
}

/**
 * Returns the machine whose data a page shows. In a desktop window, wide or narrow, that is this machine
 * (`isOwn`). In a browser, it is the one that `useCurrentMachine` returns, if there is one.
 */
export function usePageMachine() {
  const key = useCurrentMachine()?.key
  return isRemoteHttpWebsocketTransport() ? { isOwn: false, key } : { isOwn: true, key: undefined }
}
