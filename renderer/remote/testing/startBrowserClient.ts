import { openNodeWindow, type NodeWindow } from './openNodeWindow.ts'

/**
 * Starts the whole client except for its views, like the page does. Only one client can run per process,
 * because its stores are modules.
 */
export async function startBrowserClient(): Promise<NodeWindow> {
  const page = openNodeWindow()
  const { installRemoteBridge } = await import('../browserClient/hostApi.ts')
  installRemoteBridge({ hostSettingsWriteThrough: true })
  const { installBrowserClientRuntime } = await import('../../runtime/clientRuntime.ts')
  installBrowserClientRuntime(globalThis.quorvane!)
  const { startFolders } = await import('../../boot/startFolders.ts')
  startFolders()
  const { keepServersConnected } = await import('../connect/keepServersConnected.ts')
  keepServersConnected()
  return page
}
