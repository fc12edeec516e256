import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { decodeFileUrlPath } from '../../runtime/values/fileUrls.ts'
import type { HostImages } from '../clients/hostImages.ts'

/*
 * The host that a page in a browser works with as if it were its own. The bridge is installed before any store exists, so
 * nothing here may import one: `binding.ts` chooses the host and tells.
 */

export interface BoundHost {
  client: RemoteHostClient
  connectionKey: string
  platform?: string | undefined
  appVersion?: string | undefined
  /** None of an environment, whose session keeps them. */
  images?: HostImages | undefined
}

let bound: BoundHost | undefined
const listeners = new Set<() => void>()
let waiting: ((client: RemoteHostClient) => void)[] = []

/** Nothing while no host can be used. */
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

/** Called when another client, or none, has taken the place of the bound one. Its images are others, too. */
export function subscribeRemoteBridgeClient(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** For stores that hold what the bound host has told: the next one has other plugins, and its agents other limits. */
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

/** Waits until there is a host: calls made while the page starts must not fail. */
export function whenHostBound(): Promise<RemoteHostClient> {
  return bound ? Promise.resolve(bound.client) : new Promise((resolve) => waiting.push(resolve))
}

/** The URL of an image file of the bound host. Empty until it is there, and without a host. */
export function remoteBridgeLocalImageUrl(hostPath: string): string {
  return bound?.images?.cache.localImageUrl(hostPath) || (bound?.client.localImageUrl(hostPath) ?? '')
}

export function remoteBridgeImageRefUrl(ref: ToolImageRef): string {
  return bound?.images?.cache.imageRefUrl(ref) || (bound?.client.imageRefUrl(ref) ?? '')
}

/** The path that an address of a local file has on the bound host. */
export function resolveRemoteBridgeLocalImagePath(fileUrl: string): string {
  if (bound?.platform) return decodeFileUrlPath(fileUrl, bound.platform)
  // No other system has paths that begin with a drive.
  return decodeURIComponent(new URL(fileUrl).pathname).replace(/^\/(?=[a-z]:)/i, '')
}
