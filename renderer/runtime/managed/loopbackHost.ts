import { createStore } from 'zustand'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'

/*
 * The state of the connection to the window's own back end, as the rest of the window sees it. Only
 * `discovery.ts` changes it.
 */

/** A single connection to the window's own back end. Each reconnect creates a new object with a new `seq`. */
export interface ManagedLoopbackHost {
  readonly seq: number
  readonly endpoint: string
  readonly client: RemoteHostClient
  /**
   * Identifies this connection. What this window knows about loaded histories is only valid for the
   * connection over which they were read.
   */
  readonly authority: string
}

export type CatalogChangeNotice = (typeof CATALOG_CHANGE_NOTICES)[number]

const CATALOG_CHANGE_NOTICES = [
  'remote-threads-changed',
  'remote-projects-changed',
  'resync-required',
] as const

/**
 * An id for the window's own back end. It takes the place of the connection key, which only paired hosts
 * have.
 */
export const managedLoopbackDesktopId = `managed-loopback:${crypto.randomUUID()}`

export const managedRootAuthorityKey = (seq: number): string =>
  `managed-root:${managedLoopbackDesktopId}:${seq}`

const published = createStore<ManagedLoopbackHost | null>(() => null)
const unavailable = createStore<boolean>(() => false)
const noticeListeners = new Set<(notice: CatalogChangeNotice) => void>()

export const getManagedLoopbackHost = published.getState
export const subscribeManagedLoopbackHost: (
  listener: (host: ManagedLoopbackHost | null) => void,
) => () => void = published.subscribe
export const publishManagedLoopbackHost = (host: ManagedLoopbackHost | null): void =>
  published.setState(host, true)

/** Whether the back end was lost or can't be reached. False while the window is still starting. */
export const isManagedLoopbackUnavailable = unavailable.getState
export const subscribeManagedLoopbackUnavailable: (listener: () => void) => () => void = unavailable.subscribe
export const setManagedLoopbackUnavailable = (isUnavailable: boolean): void =>
  unavailable.setState(isUnavailable, true)

export function subscribeCatalogChangeNotices(listener: (notice: CatalogChangeNotice) => void): () => void {
  noticeListeners.add(listener)
  return () => noticeListeners.delete(listener)
}

/**
 * Call this with the type of every event from the back end. Notifies the subscribers if projects or threads
 * may have changed.
 */
export function notifyCatalogChangeNotice(type: string): void {
  const notice = CATALOG_CHANGE_NOTICES.find((each) => each === type)
  if (notice) for (const listener of Array.from(noticeListeners)) listener(notice)
}
