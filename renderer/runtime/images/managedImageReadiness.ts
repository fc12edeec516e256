import { useSyncExternalStore } from 'react'
import type { ImageBytes } from '../client/files.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { createImageReadiness, type ImageReadiness } from './imageReadiness.ts'
import { ImageResolutionCache } from './imageResolutionCache.ts'

/** Images of the window's own back end. A new object for each connection to it. */
export interface ManagedImageReadiness {
  readonly readiness: ImageReadiness
  admitUploadedImage(path: string, upload: ImageBytes): Promise<void>
}

interface ManagedImageHost {
  readonly client: Pick<RemoteHostClient, 'fetchTicketedImageBytes'>
}

let bound:
  | { host: ManagedImageHost; cache: ImageResolutionCache; snapshot: ManagedImageReadiness }
  | undefined
const listeners = new Set<() => void>()

/**
 * The back end is now reached through `host`, or not at all. After a restart of the back end, pass nothing first: the
 * images must be read anew even over the same connection.
 */
export function setManagedImageReadinessHost(host: ManagedImageHost | undefined): void {
  if (host === bound?.host) return
  const previous = bound
  bound = host && bindHost(host)
  previous?.cache.dispose()
  for (const listener of Array.from(listeners)) listener()
}

export function getManagedImageReadiness(): ManagedImageReadiness | undefined {
  return bound?.snapshot
}

export function useManagedImageReadiness(): ManagedImageReadiness | undefined {
  return useSyncExternalStore(subscribe, getManagedImageReadiness, getManagedImageReadiness)
}

function bindHost(host: ManagedImageHost): NonNullable<typeof bound> {
  const cache = new ImageResolutionCache({
    fetchBytes: (requestPath, signal) => host.client.fetchTicketedImageBytes(requestPath, signal),
    createObjectUrl: (blob) => URL.createObjectURL(blob),
    revokeObjectUrl: (url) => URL.revokeObjectURL(url),
  })
  const snapshot = {
    readiness: createImageReadiness(cache),
    admitUploadedImage: (path: string, upload: ImageBytes) => cache.admitUploadedLocalImage(path, upload),
  }
  return { host, cache, snapshot }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
