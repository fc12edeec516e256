import { useSyncExternalStore } from 'react'
import {
  boundHost,
  getRemoteBridgeImageReadiness,
  remoteBridgeLocalImageUrl,
  subscribeRemoteBridgeImages,
} from '../../remote/browserClient/boundHost.ts'
import { imageReadinessFor, localImageUrl } from '../../remote/clients/hostImages.ts'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'

export type HostImageUrlResolver = { imageUrlForPath?: (path: string) => string; readiness?: ImageReadiness }

/**
 * Returns what is needed to show attached pictures from a host: a function for their addresses, and the
 * object that loads them.
 */
export function useHostImageUrlResolver(connectionKey: string | undefined): HostImageUrlResolver {
  const bridgeReadiness = useSyncExternalStore(subscribeRemoteBridgeImages, getRemoteBridgeImageReadiness)
  const server = remoteServers((state) =>
    connectionKey ? findRemoteServer(state, connectionKey) : undefined,
  )
  if (!connectionKey) return { readiness: bridgeReadiness }
  return {
    imageUrlForPath: (path) =>
      boundHost()?.connectionKey === connectionKey
        ? remoteBridgeLocalImageUrl(path)
        : localImageUrl(connectionKey, path),
    readiness: server ? imageReadinessFor(connectionKey) : bridgeReadiness,
  }
}
