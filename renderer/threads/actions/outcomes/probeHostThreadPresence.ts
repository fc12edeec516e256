import { HISTORY_PROBE_LIMITS } from '../../../contracts/wire/readLimits.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { pinThread } from '../../../state/threads/holds.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'

export type ThreadPresence = 'present' | 'absent' | 'unknown'

/**
 * Asks the owning host whether it has the thread. If so, also updates the thread in this window. Never
 * rejects.
 */
export async function probeHostThreadPresence(
  host: HostConnectionAdapter,
  threadId: string,
): Promise<ThreadPresence> {
  const unpin = pinThread(threadId)
  try {
    const { page } = await host.withClient((client) =>
      client.boundedThreadHistory(host.hostId, {
        completedTurnsLimit: 1,
        compactDetails: true,
        omitScrollback: true,
        ...HISTORY_PROBE_LIMITS,
      }),
    )
    if (!host.isCurrent()) return 'unknown'
    if (page.thread) host.adoptThreadRow(page.thread)
    return 'present'
  } catch (error) {
    // A 404 only counts if this is still the same connection. Otherwise, another host may have answered, and
    // the thread may still exist on its own host.
    const isAbsent = host.isCurrent() && error instanceof RemoteRequestError && error.status === 404
    return isAbsent ? 'absent' : 'unknown'
  } finally {
    unpin()
  }
}

export async function probeAndRefreshHostThread(
  host: HostConnectionAdapter,
  threadId: string,
): Promise<ThreadPresence> {
  const presence = await probeHostThreadPresence(host, threadId)
  host.refreshCatalog()
  return presence
}
