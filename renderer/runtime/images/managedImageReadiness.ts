import { useSyncExternalStore } from 'react'
import type { ImageBytes } from '../client/files.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { createImageReadiness, type ImageReadiness } from './imageReadiness.ts'
import { ImageResolutionCache } from './imageResolutionCache.ts'

/** Provides images of the window's own back end. Each connection creates a new object. */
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
 * Sets the connection over which images of the window's own back end are read, or undefined. After a restart
 * of the back end, call this with undefined first: the images must be read again even if the connection is
 * the same.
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
