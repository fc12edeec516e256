/*
 * Decides which host serves the images of a record, and returns functions that turn image
 * references and host paths into addresses. `resolveHostImageSource` makes the choice and can read
 * the connection state itself, so it also works outside React. The hook subscribes to that state
 * and passes it in, so that components get a new source when a connection changes.
 */
import { useMemo, useSyncExternalStore } from 'react'
import {
  boundHost,
  getRemoteBridgeImageReadiness,
  remoteBridgeImageRefUrl,
  remoteBridgeLocalImageUrl,
  subscribeRemoteBridgeImages,
} from '../../remote/browserClient/boundHost.ts'
import { managedRootOwnerOf } from '../../remote/catalog/managedHost.ts'
import { imageReadinessFor, imageRefUrl, localImageUrl } from '../../remote/clients/hostImages.ts'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import {
  getManagedImageReadiness,
  useManagedImageReadiness,
} from '../../runtime/images/managedImageReadiness.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import type { ImageRefResolver } from '../../state/conversation/projection/displayImages.ts'

/** Serves the images of a thread. Addresses are empty while no host can serve them. */
export type HostImageSource = {
  kind: 'bridge' | 'paired' | 'managed' | 'unavailable'
  available: boolean
  refUrl: ImageRefResolver
  localImageUrl: (hostPath: string) => string
  readiness?: ImageReadiness
  /**
   * Identifies who serves the images. A new connection or pairing has another object here, so that image
   * lists that were cached for an earlier one aren't used again.
   */
  custody?: object
}

type Owned = { id: string; remoteServerId?: string }

/**
 * One shared object, so that its identity stays the same between renders.
 */
const unavailable: HostImageSource = {
  kind: 'unavailable',
  available: false,
  refUrl: () => '',
  localImageUrl: () => '',
}

export function useHostImageSource(record: Owned | undefined): HostImageSource {
  const { id, remoteServerId } = record ?? {}
  const managedSession = useManagedImageReadiness()
  const browserReadiness = useSyncExternalStore(subscribeRemoteBridgeImages, getRemoteBridgeImageReadiness)
  const server = remoteServers((state) =>
    remoteServerId ? findRemoteServer(state, remoteServerId) : undefined,
  )
  // Depends on the two ids instead of `record`, so a new object with the same ids keeps the same
  // source and functions.
  return useMemo(
    () =>
      id
        ? resolveHostImageSource({ id, remoteServerId }, { managedSession, browserReadiness, server })
        : unavailable,
    [id, remoteServerId, managedSession, browserReadiness, server],
  )
}

/**
 * The defaults also apply to values that are passed as `undefined`, which are then read from the
 * current state.
 */
export function resolveHostImageSource(
  record: Owned,
  {
    managedSession = getManagedImageReadiness(),
    browserReadiness = getRemoteBridgeImageReadiness(),
    server = record.remoteServerId
      ? findRemoteServer(remoteServers.getState(), record.remoteServerId)
      : undefined,
  } = {},
): HostImageSource {
  const key = record.remoteServerId
  // The bridge serves records without a known server and those of the server that this page is
  // bound to. Records of another known server continue to the next case.
  if (isRemoteHttpWebsocketTransport() && (!server || key === boundHost()?.connectionKey)) {
    return {
      kind: 'bridge',
      available: true,
      refUrl: remoteBridgeImageRefUrl,
      localImageUrl: remoteBridgeLocalImageUrl,
      readiness: browserReadiness ?? (key && server ? imageReadinessFor(key) : undefined),
      custody: browserReadiness ?? boundHost()?.client,
    }
  }
  if (key && server) {
    return {
      kind: 'paired',
      available: true,
      refUrl: (ref) => imageRefUrl(key, ref),
      localImageUrl: (path) => localImageUrl(key, path),
      readiness: imageReadinessFor(key),
      custody: server,
    }
  }
  // Also reached by a record whose `remoteServerId` matches no known server.
  if (!managedRootOwnerOf(record)) return unavailable
  return {
    kind: 'managed',
    available: true,
    // Without a managed session the address is empty, although the source counts as available.
    refUrl: (ref) => managedSession?.readiness.resolveRef(ref) ?? '',
    localImageUrl: localFileUrl,
    readiness: managedSession?.readiness,
    custody: managedSession,
  }
}
