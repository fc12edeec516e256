import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { decodeFileUrlPath } from '../../runtime/values/fileUrls.ts'
import type { HostImages } from '../clients/hostImages.ts'

/*
 * The host that a page in a browser treats as its own. This module is loaded before any store exists, so it
 * must not import one. `binding.ts` selects the host and sets it here.
 */

export interface BoundHost {
  client: RemoteHostClient
  connectionKey: string
  platform?: string | undefined
  appVersion?: string | undefined
  /**
   * The host's image cache. Undefined for a machine that is reached through another host, because then
   * `client` loads the images.
   */
  images?: HostImages | undefined
}

let bound: BoundHost | undefined
const listeners = new Set<() => void>()
let waiting: ((client: RemoteHostClient) => void)[] = []

/** Sets the page's host, or undefined while none can be used. */
export function setRemoteBridgeClient(next: BoundHost | undefined): void {
  const hasChanged = next?.client !== bound?.client
  bound = next
  if (hasChanged) for (const listener of listeners) listener()
  if (!next) return
  const callers = waiting
  waiting = []
  for (const goOn of callers) goOn(next.client)
}

export const boundHost = (): BoundHost | undefined => bound

/**
 * Calls the listener when the page switches to another host or client, or no longer has one. The URLs of
 * images change then as well.
 */
export function subscribeRemoteBridgeClient(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/**
 * Calls `forget` when the page switches to another host, to delete data about the previous one, such as its
 * plugins and agent limits.
 */
export function onOtherHostBound(forget: () => void): void {
  let known = bound?.connectionKey
  subscribeRemoteBridgeClient(() => {
    const next = bound?.connectionKey
    if (next === undefined || next === known) return
    if (known !== undefined) forget()
    known = next
  })
}

export const subscribeRemoteBridgeImages = subscribeRemoteBridgeClient

export const getRemoteBridgeClient = (): RemoteHostClient | undefined => bound?.client
export const getRemoteBridgeImageReadiness = (): ImageReadiness | undefined => bound?.images?.readiness

/** Resolves when the page has a host, so that calls during start-up don't fail. */
export function whenHostBound(): Promise<RemoteHostClient> {
  return bound ? Promise.resolve(bound.client) : new Promise((resolve) => waiting.push(resolve))
}

/**
 * Returns the URL of an image file on the page's host. Empty until the image is loaded, and without a host.
 */
export function remoteBridgeLocalImageUrl(hostPath: string): string {
  return bound?.images?.cache.localImageUrl(hostPath) || (bound?.client.localImageUrl(hostPath) ?? '')
}

export function remoteBridgeImageRefUrl(ref: ToolImageRef): string {
  return bound?.images?.cache.imageRefUrl(ref) || (bound?.client.imageRefUrl(ref) ?? '')
}

/** Converts the URL of a local file to its path on the page's host. */
export function resolveRemoteBridgeLocalImagePath(fileUrl: string): string {
  if (bound?.platform) return decodeFileUrlPath(fileUrl, bound.platform)
  // Remove the slash before a drive letter. The host's platform is unknown, but only Windows paths begin with
  // one.
  return decodeURIComponent(new URL(fileUrl).pathname).replace(/^\/(?=[a-z]:)/i, '')
}
