import '../theme/theme.css'
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import type { HostObject } from '../runtime/hostObjects.ts'
import { isChatSidebarSurface } from '../runtime/hostObjects.ts'
import { initializeClientSurface } from '../runtime/values/viewport.ts'

/*
 * The first module of every window. It determines how this window reaches a host, and installs a client
 * runtime and a host bridge for that. Only then does it load the rest, because stores and screens read the
 * runtime while they load.
 */

initializeClientSurface()

await globalThis.quorvaneStyles

if (isChatSidebarSurface()) {
  const { installChatSidebarPolicy } = await import('../remote/chatSidebar/installChatSidebarPolicy.ts')
  installChatSidebarPolicy()
}

if (globalThis.quorvaneHost) await startDesktopWindow(globalThis.quorvaneHost)
else await startBrowserClient()

const starting = import('./start.tsx')

if (globalThis.quorvaneHost) await starting
else {
  // Load both modules in parallel, so that pairing can begin while the window renders for the first time.
  const [{ consumePairingLink }] = await Promise.all([import('./pairFromLink.ts'), starting])
  const consume = () => ignoreFailure(consumePairingLink(location.href)) // Reports failures itself.
  consume()
  // Opening a pairing link while the page is open only changes the hash and doesn't reload the page.
  addEventListener('hashchange', consume)
  if (!isChatSidebarSurface()) {
    const { registerCanonicalServiceWorker } = await import('./offline/registerServiceWorker.ts')
    ignoreFailure(registerCanonicalServiceWorker()) // Only needed offline.
  }
}

async function startDesktopWindow(host: HostObject) {
  const { resolveDesktopAttachMode } = await import('../runtime/startup.ts')
  const mode = await resolveDesktopAttachMode(host)
  if (mode.kind === 'attached') await startAttachedWindow(host, mode.attach)
  else await startManagedWindow(host)
  const { readBridge } = await import('../runtime/bridge.ts')
  globalThis.quorvane = readBridge()
}

/**
 * Starts a window that the desktop shell has opened for a host that runs without windows. Adds this host to
 * the list of paired ones.
 */
async function startAttachedWindow(host: HostObject, attach: unknown) {
  const { installAttachedDesktopRuntime } = await import('../runtime/startup.ts')
  installAttachedDesktopRuntime(host, attach)
  try {
    const [{ useRemoteServersStore }, { useAppStore }] = await Promise.all([
      import('../remote/servers/store.ts'),
      import('../state/app/store.ts'),
    ])
    const { rehydrate, ensureStandaloneOwner } = useRemoteServersStore.getState()
    await Promise.all([rehydrate(), useAppStore.persist.rehydrate()])
    await ensureStandaloneOwner(attach)
  } catch {
    // If connecting fails, the window still works with its stored data, and the user can connect to the host
    // from the list of hosts.
  }
}

async function startManagedWindow(host: HostObject) {
  const { installManagedDesktopRuntime } = await import('../runtime/startup.ts')
  installManagedDesktopRuntime(host)
  const { watchManagedAuthority } = await import('./managedAuthority.ts')
  await watchManagedAuthority()
  const [{ installManagedRootCatalogRuntime }, { installManagedExperimentAuthorityRuntime }] =
    await Promise.all([
      import('../remote/catalog/managedRoot.ts'),
      import('../automation/experiments/rootExperimentAuthority.ts'),
    ])
  installManagedRootCatalogRuntime()
  installManagedExperimentAuthorityRuntime()
  const { startManagedLoopback } = await import('../runtime/managed/discovery.ts')
  ignoreFailure(startManagedLoopback()) // Retries automatically.
}

async function startBrowserClient() {
  const { installRemoteBridge } = await import('../remote/browserClient/hostApi.ts')
  installRemoteBridge({ hostSettingsWriteThrough: !isChatSidebarSurface() })
  const bridge = globalThis.quorvane
  if (!bridge) throw new Error('Browser client bridge failed to initialize.')
  const { installBrowserClientRuntime } = await import('../runtime/clientRuntime.ts')
  installBrowserClientRuntime(bridge)
}
