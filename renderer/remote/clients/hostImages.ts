import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { createImageReadiness, type ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { ImageResolutionCache } from '../../runtime/images/imageResolutionCache.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { environmentSessions } from './environmentClients.ts'
import { requireClient } from './clientFor.ts'

export interface HostImages {
  /**
   * Changes whenever the endpoint, the token or the certificate changes, so that the images are loaded again.
   */
  source: string
  cache: ImageResolutionCache
  readiness: ImageReadiness
}

const imagesByHost = new PerHost<HostImages>(({ cache }) => cache.dispose())

/** Returns an empty string until the image is loaded. `imageReadinessFor` notifies when it is ready. */
export function localImageUrl(key: string, hostPath: string): string {
  return urlOrNothing(() => {
    const images = hostImagesOf(key)
    return images ? images.cache.localImageUrl(hostPath) : requireClient(key).localImageUrl(hostPath)
  })
}

export function imageRefUrl(key: string, ref: ToolImageRef): string {
  return urlOrNothing(() => {
    const images = hostImagesOf(key)
    return images ? images.cache.imageRefUrl(ref) : requireClient(key).imageRefUrl(ref)
  })
}

export function imageReadinessFor(key: string): ImageReadiness | undefined {
  const server = findRemoteServer(remoteServers.getState(), key)
  if (server?.transport?.kind === 'environment') return environmentSessions.sessionFor(server)?.images
  return hostImagesOf(key)?.readiness
}

/**
 * Returns the host's image cache. Undefined for a machine that is reached through another host, because the
 * `EnvironmentSession` loads its images.
 */
export function hostImagesOf(key: string): HostImages | undefined {
  const server = findRemoteServer(remoteServers.getState(), key)
  if (!server?.accessToken || server.transport?.kind === 'environment') return undefined
  const source = [server.endpoint, server.accessToken, server.certFingerprint ?? ''].join('\0')
  const known = imagesByHost.get(key)
  if (known?.source === source) return known
  imagesByHost.end(key)
  const cache = new ImageResolutionCache({
    fetchBytes: (requestPath, signal) => requireClient(key).fetchTicketedImageBytes(requestPath, signal),
    createObjectUrl: (blob) => URL.createObjectURL(blob),
    revokeObjectUrl: (url) => URL.revokeObjectURL(url),
  })
  const images = { source, cache, readiness: createImageReadiness(cache) }
  imagesByHost.set(key, images)
  return images
}

function urlOrNothing(find: () => string): string {
  try {
    return find()
  } catch {
    return ''
  }
}
