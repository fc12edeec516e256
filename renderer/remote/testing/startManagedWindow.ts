/*
 * Builds a `shell` object that stands in for the desktop app and runs the client's startup steps
 * against it in a fixed order. Procedure calls go to the test host, except the bootstrap call,
 * which is answered here with `endpoint` and a pairing link from the host. HTTP requests pass
 * through a bridge whose two ends call each other within the process.
 */
import { createHttpBridge } from '../../../desktop/httpBridge/createHttpBridge.ts'
import { bridgePorts } from '../../../desktop/preload/bridgePorts.ts'
import type { TestHost } from '../../../host/testing/startTestHost.ts'
import {
  PROCEDURE_MAP_VERSION,
  ProcedureCatalogue,
  type ProcedureInvocation,
} from '../../contracts/procedures/catalogue.ts'
import { CLIENT_RUNTIME_VERSION } from '../../contracts/shell/shellHost.ts'
import { HTTP_BRIDGE_VERSION } from '../../contracts/wire/httpBridge.ts'
import { openNodeWindow, type NodeWindow } from './openNodeWindow.ts'

/**
 * Starts the whole client except for its views as a desktop window, which reaches its back end at `endpoint`.
 */
export async function startManagedWindow(host: TestHost, endpoint: string): Promise<NodeWindow> {
  const page = openNodeWindow()
  const shell = {
    clientRuntimeVersion: CLIENT_RUNTIME_VERSION,
    ipcProcedureMapVersion: PROCEDURE_MAP_VERSION,
    remoteHttpBridgeVersion: HTTP_BRIDGE_VERSION,
    ...bridgeWithoutLink(),
    onBackendSupervisorReset: () => () => undefined,
    async invokeProcedure({ channel, payload }: ProcedureInvocation) {
      // A channel that isn't in the catalogue leaves nothing to destructure, so the returned
      // promise rejects with a TypeError.
      const [name] = Object.entries(ProcedureCatalogue).find(([, each]) => each.channel === channel)!
      if (name === 'getManagedLoopbackBootstrap') return { endpoint, pairingUrl: host.pairingLink() }
      return host.callAsWindow(name, payload)
    },
  }
  // Set this before the imports below, so that a module which reads the global while loading finds
  // it.
  globalThis.quorvaneHost = shell
  const { installManagedDesktopRuntime } = await import('../../runtime/startup.ts')
  installManagedDesktopRuntime(shell)
  const { installManagedRootCatalogRuntime } = await import('../catalog/managedRoot.ts')
  installManagedRootCatalogRuntime()
  const { startFolders } = await import('../../boot/startFolders.ts')
  startFolders()
  const { startManagedLoopback } = await import('../../runtime/managed/discovery.ts')
  await startManagedLoopback()
  return page
}

/** Simulates the desktop shell's HTTP bridge by connecting both of its ends directly. */
function bridgeWithoutLink() {
  // `link` is declared below, so this callback must not run before then. Frames that arrive while
  // `onFrame` is unset are dropped.
  const bridge = createHttpBridge((frame) => link.onFrame?.(frame))
  const link = {
    call: async (_name: string, request: never) => bridge.open(request),
    // Deferring the frame lets `post` return before the bridge handles it.
    post: ({ frame }: { frame: never }) => setImmediate(() => bridge.take(frame)),
  } as unknown as Parameters<typeof bridgePorts>[0]
  return bridgePorts(link)
}
