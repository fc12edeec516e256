/*
 * Sends a host request through the shell where the desktop preload exists, and through the
 * platform's `fetch` elsewhere. Both routes share one `catch`, so callers get an abort error, a
 * `RemoteRequestError` as thrown, or a lost connection. The bridge is created by the first desktop
 * request and then reused.
 */
import { HTTP_BRIDGE_VERSION, type HttpBridgeFacade } from '../../contracts/wire/httpBridge.ts'
import { platformFetch, type HostFetch } from '../client/core.ts'
import { RemoteRequestError } from '../client/errors.ts'
import { hasDesktopPreload } from '../hostObjects.ts'
import { bridgeCancellationError, connectionLostError } from './bridgeErrors.ts'
import { RemoteHttpBridge } from './RemoteHttpBridge.ts'

let bridge: RemoteHttpBridge | undefined

/**
 * The `fetch` of host clients. Desktop windows send through the shell, since a page can't check a server's
 * certificate.
 */
export const remoteHttpBridgeFetch: HostFetch = async (url, init) => {
  try {
    // The `await` is needed here and below: a promise returned without it would reject outside
    // this `try`.
    if (!hasDesktopPreload()) return await platformFetch(url, init)
    // If the facade check throws, nothing is assigned, so the next request checks the shell again.
    bridge ??= new RemoteHttpBridge(remoteHttpBridgeFacade())
    return await bridge.fetch(url, init)
  } catch (error) {
    if (init.signal?.aborted || (error instanceof Error && error.name === 'AbortError')) {
      throw bridgeCancellationError()
    }
    throw error instanceof RemoteRequestError ? error : connectionLostError(error)
  }
}

function remoteHttpBridgeFacade(): HttpBridgeFacade {
  const shell = globalThis.quorvaneHost ?? {}
  const functions = [shell.openRemoteHttpBridge, shell.cancelRemoteHttpBridge, shell.onRemoteHttpBridgePort]
  if (
    shell.remoteHttpBridgeVersion !== HTTP_BRIDGE_VERSION ||
    functions.some((each) => typeof each !== 'function')
  ) {
    throw new Error('The off-main remote HTTP bridge is unavailable in this renderer (facade mismatch).')
  }
  return shell as unknown as HttpBridgeFacade
}
