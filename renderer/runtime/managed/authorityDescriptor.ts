/*
 * Reads the back end's description over an open connection, records which optional features it
 * supports, and publishes the result as the window's managed authority. A read belongs to one host
 * object: once another host, or none, is the current one, its result and errors are dropped. After
 * repeated failures, the authority is marked as failed instead.
 */
import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import {
  noteLoopbackBoundedCatalogChanges,
  setRuntimeHistoryNoticesSupport,
  supportsBoundedCatalogChanges,
  supportsBulkThreadRemoval,
  supportsRuntimeHistoryNotices,
} from '../connections/hostFlags.ts'
import { failManagedAuthority, publishManagedAuthority } from './authority.ts'
import { getManagedLoopbackHost, type ManagedLoopbackHost } from './loopbackHost.ts'
import { DESKTOP_PAIRING_SCOPES } from './loopbackRequests.ts'
import type { ManagedLoopbackSession } from './ManagedLoopbackSession.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'

export interface LoopbackHostRecord {
  readonly host: ManagedLoopbackHost
  readonly intake: ManagedLoopbackSession
  descriptorRun?: Promise<void>
}

const ATTEMPTS = 3
const PAUSE_MS = 5000

/**
 * Reads the back end's description and publishes it. Concurrent calls for the same connection share one read.
 */
export function runManagedAuthorityDescriptor(record: LoopbackHostRecord): Promise<void> {
  // Cleared when the read ends, so a later call reads again instead of getting the old result.
  return (record.descriptorRun ??= fetchManagedAuthorityDescriptor(record).finally(() => {
    record.descriptorRun = undefined
  }))
}

async function fetchManagedAuthorityDescriptor(record: LoopbackHostRecord): Promise<void> {
  // Compares objects, not endpoints, so a reconnect to the same address also ends the old read.
  // The host must be published before the read starts, or the loop doesn't run at all.
  const isCurrent = () => getManagedLoopbackHost() === record.host
  for (let attempt = 1; isCurrent(); attempt++) {
    try {
      const descriptor = await record.host.client.environment()
      if (isCurrent()) adoptDescriptor(record, descriptor)
      return
    } catch (error) {
      if (!isCurrent()) return
      // With three attempts there are two pauses, so failure is reported 10 seconds after the
      // first attempt at the earliest, plus the time of the requests.
      if (attempt === ATTEMPTS) return failManagedAuthority(translateErrorMessage(error))
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    }
  }
}

function adoptDescriptor({ host, intake }: LoopbackHostRecord, descriptor: HostEnvironmentDescriptor): void {
  const { endpoint, client } = host
  const hasCatalogChanges = supportsBoundedCatalogChanges(descriptor)
  setRuntimeHistoryNoticesSupport(host.authority, supportsRuntimeHistoryNotices(descriptor))
  noteLoopbackBoundedCatalogChanges(endpoint, hasCatalogChanges)
  // The socket's address declared a capability that the host doesn't have. Reconnect without declaring it.
  // The description is then read again.
  if (intake.boundedCatalogChangesDeclared && !hasCatalogChanges) return intake.refreshCapabilityDeclaration()
  // `accessToken` is passed as a function, so that users of the authority get the current token
  // after a renewal.
  publishManagedAuthority({
    ref: { kind: 'managed', hostDesktopId: descriptor.desktopId },
    endpoint,
    sshEnvironments: descriptor.capabilities?.sshEnvironments !== undefined,
    bulkThreadRemoval: supportsBulkThreadRemoval(descriptor),
    scopes: DESKTOP_PAIRING_SCOPES,
    client,
    accessToken: intake.getAccessToken,
  })
}
