/*
 * Returns a thread's prompt index from the cache, and loads it from the host if it is missing or
 * stale. A stale index stays in use during the load. A failed load is repeated after 1, 3 and 10
 * seconds, so null comes only after four attempts.
 */
import type { ThreadPromptIndex } from '../../../contracts/records/threads/historyPages.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import {
  getCachedThreadPromptIndex,
  isThreadPromptIndexStale,
  loadThreadPromptIndex,
} from '../../../runtime/history/threadPromptIndex.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getThread, threadsById } from '../../../state/selectors/records.ts'
import { whenHostCanKnowThread } from '../../../state/threads/hostThreadCreation.ts'

const RETRY_DELAYS_MS = [1000, 3000, 10_000]

/**
 * The texts and positions of all prompts of a thread. Undefined while loading, null if they can't be read.
 */
export function useThreadPromptIndex(
  threadId: string,
  isEnabled: boolean,
): ThreadPromptIndex | null | undefined {
  // Empty if the thread has no remote server or isn't in the store.
  const owner = useAppStore((state) => threadsById(state.threads).get(threadId)?.remoteServerId ?? '')
  const cached = getCachedThreadPromptIndex<ThreadPromptIndex>(threadId, owner)
  const needsLoad = isEnabled && (!cached || isThreadPromptIndexStale(threadId, owner))
  const { value } = useLoaded(needsLoad && [threadId, owner], (signal) =>
    loadPatiently(threadId, owner, signal),
  )
  return cached ?? value
}

async function loadPatiently(
  threadId: string,
  owner: string,
  signal: AbortSignal,
  [delay, ...later] = RETRY_DELAYS_MS,
): Promise<ThreadPromptIndex | null> {
  const index = await loadThreadPromptIndex(
    threadId,
    owner,
    () => readIndex(threadId),
    () => !signal.aborted,
  ).catch(() => null)
  // Once the delays are used up, `delay` is undefined and the failure is final.
  if (index || delay === undefined) return index
  await new Promise((resolve) => setTimeout(resolve, delay))
  // The wait doesn't react to the signal, so a load cancelled meanwhile stops here, before another
  // attempt.
  signal.throwIfAborted()
  return loadPatiently(threadId, owner, signal, later)
}

async function readIndex(threadId: string): Promise<ThreadPromptIndex | undefined> {
  // Wait before reading the thread, so that the adapter is chosen from its record as it is
  // afterwards.
  await whenHostCanKnowThread(threadId)
  const thread = getThread(threadId)
  const adapter = thread && hostAdapterFor(thread)
  return adapter?.withClient((client) => client.threadPromptIndex(adapter.hostId))
}
