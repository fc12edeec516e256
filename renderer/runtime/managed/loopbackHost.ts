import { createStore } from 'zustand'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'

/* What the rest of the window sees of the connection to its own back end. Only `discovery.ts` changes it. */

/** One unbroken connection. The next one has a new number. */
export interface ManagedLoopbackHost {
  readonly seq: number
  readonly endpoint: string
  readonly client: RemoteHostClient
  /** Names the histories that it serves. */
  readonly authority: string
}

export type CatalogChangeNotice = (typeof CATALOG_CHANGE_NOTICES)[number]

const CATALOG_CHANGE_NOTICES = [
  'remote-threads-changed',
  'remote-projects-changed',
  'resync-required',
] as const

/** Stands for the back end where paired hosts have their connection keys. */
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

/** The back end was lost or can't be reached, as opposed to a window that is still starting. */
export const isManagedLoopbackUnavailable = unavailable.getState
export const subscribeManagedLoopbackUnavailable: (listener: () => void) => () => void = unavailable.subscribe
export const setManagedLoopbackUnavailable = (isUnavailable: boolean): void =>
  unavailable.setState(isUnavailable, true)

export function subscribeCatalogChangeNotices(listener: (notice: CatalogChangeNotice) => void): () => void {
  noticeListeners.add(listener)
  return () => noticeListeners.delete(listener)
}

/** Takes the type of any event. */
export function notifyCatalogChangeNotice(type: string): void {
  const notice = CATALOG_CHANGE_NOTICES.find((each) => each === type)
  if (notice) for (const listener of Array.from(noticeListeners)) listener(notice)
}
