import {
  declaresCapability,
  type HostEnvironmentDescriptor,
} from '../../contracts/records/hosts/hostEnvironment.ts'
import { CATALOG_CHANGES_VERSION, SOCKET_NOTICES_VERSION, SOCKET_QUERY } from '../../contracts/wire/names.ts'
import { isCatalogSyncRetired } from '../catalogSync/catalogSync.ts'
import { hasCatalogSyncOwnerFor } from '../catalogSync/owners.ts'
import { PerHost } from './connectedHost.ts'

/*
 * The capabilities that each connected host declared, for code that can't wait for the host's description.
 * They are set when the description arrives.
 */

type Described = Pick<HostEnvironmentDescriptor, 'capabilities'>

/** Whether the host sends notices about changed lists, and can send its lists in pages of limited size. */
export const supportsBoundedCatalogChanges = (host: Described) =>
  declaresCapability(host, 'boundedCatalogChanges')
/** Whether the host reports gaps in a thread's history. */
export const supportsRuntimeHistoryNotices = (host: Described) =>
  declaresCapability(host, 'runtimeHistoryNotices')
/** Whether the host can remove many threads with one command. */
export const supportsBulkThreadRemoval = (host: Described) => declaresCapability(host, 'bulkThreadRemoval')

const boundedCatalogChanges = new PerHost<boolean>()
const runtimeHistoryNotices = new PerHost<boolean>()
const bulkThreadRemoval = new PerHost<boolean>()
const projectCommandResults = new PerHost<boolean>()

export function setBoundedCatalogChanges(connectionKey: string, isSupported: boolean): void {
  boundedCatalogChanges.set(connectionKey, isSupported)
}
export function usesBoundedCatalogChanges(connectionKey: string): boolean {
  return (
    boundedCatalogChanges.get(connectionKey) === true &&
    hasCatalogSyncOwnerFor(connectionKey) &&
    !isCatalogSyncRetired(connectionKey)
  )
}

/** The address of the window's own back end, if it is known to send notices about changed lists. */
let loopbackWithCatalogChanges: string | undefined
const withoutSlashes = (endpoint: string) => endpoint.replace(/\/+$/, '')

export function noteLoopbackBoundedCatalogChanges(endpoint: string, isSupported: boolean): void {
  if (isSupported) loopbackWithCatalogChanges = withoutSlashes(endpoint)
  else if (loopbackDeclaresBoundedCatalogChanges(endpoint)) forgetLoopbackBoundedCatalogChanges()
}
export function loopbackDeclaresBoundedCatalogChanges(endpoint: string): boolean {
  return loopbackWithCatalogChanges === withoutSlashes(endpoint)
}
export function forgetLoopbackBoundedCatalogChanges(): void {
  loopbackWithCatalogChanges = undefined
}
export function clearAllBoundedCatalogChanges(): void {
  forgetLoopbackBoundedCatalogChanges()
  for (const [key] of boundedCatalogChanges.entries()) boundedCatalogChanges.end(key)
}

/**
 * Notes whether a host reports gaps in a thread's history. `authority` identifies the source of the history.
 * For a paired host it is the connection key.
 */
export function setRuntimeHistoryNoticesSupport(authority: string, isSupported: boolean): void {
  runtimeHistoryNotices.set(authority, isSupported)
}
export function hasRuntimeHistoryNoticesSupport(authority: string): boolean {
  return runtimeHistoryNotices.get(authority) === true
}
export function acceptsRuntimeHistoryNotices(session: { authority?: string }): boolean {
  return session.authority !== undefined && hasRuntimeHistoryNoticesSupport(session.authority)
}

export function setBulkThreadRemovalSupport(connectionKey: string, isSupported: boolean): void {
  bulkThreadRemoval.set(connectionKey, isSupported)
}
export function hasBulkThreadRemovalSupport(connectionKey: string): boolean {
  return bulkThreadRemoval.get(connectionKey) === true
}

/** Notes whether the host answers a project command with the changed project instead of the whole list. */
export function setProjectCommandResults(connectionKey: string, isSupported: boolean): void {
  projectCommandResults.set(connectionKey, isSupported)
}
export function hasProjectCommandResults(connectionKey: string): boolean {
  return projectCommandResults.get(connectionKey) === true
}

/**
 * Adds two things to the address of an event socket: the features that this window supports, and the
 * numbering (epoch) of the last event it received, without which the host can't resume the events.
 */
export function buildHostEventSocketUrl(
  url: string,
  options: { boundedCatalogChanges?: boolean; resume?: { lastSeenEpoch?: string } } = {},
): string {
  const built = new URL(url)
  built.searchParams.set(SOCKET_QUERY.notices, SOCKET_NOTICES_VERSION)
  if (options.boundedCatalogChanges) {
    built.searchParams.set(SOCKET_QUERY.catalogChanges, CATALOG_CHANGES_VERSION)
  }
  const epoch = options.resume?.lastSeenEpoch
  if (epoch) built.searchParams.set(SOCKET_QUERY.resumeEpoch, epoch)
  return built.href
}
