/*
 * Finds out what became of a thread whose command may or may not have run. A thread with an owning
 * host adapter is probed there, which also refreshes that host's catalog; any other is compared
 * with the runtime's snapshots.
 */
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { ports } from '../../ports.ts'
import { probeAndRefreshHostThread } from './probeHostThreadPresence.ts'
import { withTimeLimit } from './withTimeLimit.ts'
import { isManagedRootHost } from '../../../remote/catalog/managedHost.ts'

const UNCERTAIN_RECONCILE_TIMEOUT_MS = 30_000

/**
 * Reads a thread again after a command with an unknown outcome. Resolves true if the thread still exists and
 * now shows its host's state. Never rejects.
 */
export async function reconcileUncertainThreadCommand(thread: Thread): Promise<boolean> {
  const host = ports.owningHostAdapter(thread)
  const read = host
    ? probeAndRefreshHostThread(host, thread.id).then((presence) => presence === 'present')
    : readRuntimeSnapshot(thread.id)
  // The time limit doesn't stop the read, so the thread may still be updated after this has
  // resolved to false.
  return withTimeLimit(read, UNCERTAIN_RECONCILE_TIMEOUT_MS).catch(() => false)
}

async function readRuntimeSnapshot(threadId: string): Promise<boolean> {
  const snapshots = await callHost('getThreadSnapshots')
  const { threads, reconcileRuntimeSnapshots } = useAppStore.getState()
  // Checked after the await, because the thread may have left the store meanwhile.
  if (!threads.some(({ id }) => id === threadId)) return false
  reconcileRuntimeSnapshots(
    snapshots.filter((snapshot) => snapshot.threadId === threadId),
    new Set([threadId]),
    { preserveHostOwnedRootRows: isManagedRootHost() },
  )
  return true
}
