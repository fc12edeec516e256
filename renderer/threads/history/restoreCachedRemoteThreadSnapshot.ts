/*
 * Reads a thread's stored snapshot and returns it only if it parses and belongs to that thread on
 * that host. A missing store, a failed read or a mismatch gives undefined.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { ThreadSnapshotSchema, type ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { ports } from '../ports.ts'

/** The browser's stored snapshot of a paired host's thread, to show before the host answers. */
export async function restoreCachedRemoteThreadSnapshot(thread: Thread): Promise<ThreadSnapshot | undefined> {
  const { id, remoteServerId, remoteId } = thread
  if (!remoteServerId || !remoteId || id !== remoteThreadId(remoteServerId, remoteId)) return undefined
  const cached = await ports.browserThreadSnapshots?.read(id).catch(() => undefined)
  const { data: snapshot } = ThreadSnapshotSchema.safeParse(cached)
  if (snapshot?.thread.id !== id) return undefined
  // A stored thread may lack its host fields. Undefined ones count as matching, and the result
  // gets them from `thread`.
  const { remoteServerId: server = remoteServerId, remoteId: host = remoteId } = snapshot.thread
  if (server !== remoteServerId || host !== remoteId) return undefined
  return { ...snapshot, thread: { ...snapshot.thread, remoteServerId, remoteId } }
}
