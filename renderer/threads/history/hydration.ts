import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import {
  readThreadRuntimeNotice,
  recordThreadRuntimeNotice,
  type RuntimeNotice,
} from '../../runtime/history/runtimeNotices.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { whenHostCanKnowThread } from '../../state/threads/hostThreadCreation.ts'
import { ports, type LoadThreadHistoryFromHost } from '../ports.ts'
import { scheduleRuntimeWindowCompaction } from './memory/compactThreadRuntimeWindow.ts'
import { isHistoryHydrated, markHistoryHydrated, newestLoadOf, startNewestLoad } from './historyLoads.ts'
import { reportHistoryFailure } from './reportHistoryFailure.ts'
import { restoreCachedRemoteThreadSnapshot } from './restoreCachedRemoteThreadSnapshot.ts'
import {
  bundleOfSnapshot,
  fetchThreadHistoryBundle,
  installThreadHistoryBundle,
  isThreadWithoutHost,
} from './threadHistoryBundle.ts'

export type HydrationOptions = {
  /** The newest page of the thread's history, if it was already read. */
  historyPage?: ThreadSnapshot
  /** Called right before the history is installed. Returning false leaves the thread unchanged. */
  beforeInstall?: () => boolean
}

type LoadResult = boolean | 'deferred'

/** Resolves true once the thread's newest history is loaded. Concurrent calls share one read. */
export async function ensureThreadHistoryHydrated(
  threadId: string,
  options: HydrationOptions = {},
): Promise<boolean> {
  if (isHistoryHydrated(threadId)) return true
  const running = newestLoadOf(threadId)
  if (running) return (await running.promise) && !running.abort.signal.aborted
  return loadNewestHistory(threadId, options)
}

/** Reads the newest history again, even if it is already loaded. */
export function reloadThreadHistory(threadId: string, options: HydrationOptions = {}): Promise<boolean> {
  return loadNewestHistory(threadId, options)
}

function loadNewestHistory(threadId: string, options: HydrationOptions): Promise<boolean> {
  const { runtimeItemIdsByThread, runtimeHydrationStatus, setRuntimeHydrationStatus } = useAppStore.getState()
  if (!runtimeItemIdsByThread[threadId]?.length) setRuntimeHydrationStatus(threadId, 'pending')
  // Remove the status of the previous failure, which would look final while the new read is in progress.
  else if (runtimeHydrationStatus[threadId] === 'failed') setRuntimeHydrationStatus(threadId, null)
  return startNewestLoad(threadId, async ({ signal }) => {
    await whenHostCanKnowThread(threadId)
    const result = await readNewestHistory(threadId, signal, options).catch((error: unknown) => {
      if (!signal.aborted) reportHistoryFailure(error)
      return false
    })
    if (signal.aborted) {
      settleAfterCancel(threadId)
      return false
    }
    if (result === true) markHistoryHydrated(threadId)
    setRuntimeHydrationStatus(threadId, result === false ? 'failed' : null)
    scheduleRuntimeWindowCompaction([threadId])
    return result === true
  })
}

/**
 * Clears the pending status that a cancelled load has left, if the history was loaded in another way. If a
 * newer load is running, leaves the status alone, because that load sets it.
 */
function settleAfterCancel(threadId: string): void {
  const { runtimeHydrationStatus, setRuntimeHydrationStatus } = useAppStore.getState()
  const isPending = runtimeHydrationStatus[threadId] === 'pending'
  if (isPending && isHistoryHydrated(threadId) && !newestLoadOf(threadId)) {
    setRuntimeHydrationStatus(threadId, null)
  }
}

async function readNewestHistory(
  threadId: string,
  signal: AbortSignal,
  options: HydrationOptions,
): Promise<LoadResult> {
  const { loadThreadHistoryFromHost } = ports
  return loadThreadHistoryFromHost
    ? readFromOwningHost(threadId, signal, options, loadThreadHistoryFromHost)
    : readFromWindowHost(threadId, signal, options)
}

async function readFromOwningHost(
  threadId: string,
  signal: AbortSignal,
  { historyPage, beforeInstall }: HydrationOptions,
  load: LoadThreadHistoryFromHost,
): Promise<LoadResult> {
  const loading = load(threadId, {
    signal,
    ...(historyPage && { page: historyPage }),
    ...(beforeInstall && { beforeInstall }),
  })
  // Show the cached history until the host answers, or while it is offline.
  if (!beforeInstall && !historyPage) ignoreFailure(installCachedHistory(threadId, signal))
  const outcome = await loading
  if (signal.aborted) return false
  switch (outcome.kind) {
    case 'installed':
      return true
    case 'absent':
      if (isThreadWithoutHost(threadId)) return 'deferred'
      if (beforeInstall && !beforeInstall()) return false
      getRuntimeHistoryState(threadId).cursor = null
      return true
    case 'stale':
      return false
    case 'offline':
      return 'deferred'
    case 'failed':
      if (isThreadWithoutHost(threadId)) return 'deferred'
      reportHistoryFailure(outcome.error)
      return false
  }
}

async function readFromWindowHost(
  threadId: string,
  signal: AbortSignal,
  { beforeInstall }: HydrationOptions,
): Promise<LoadResult> {
  const options = beforeInstall ? { beforeInstall } : {}
  const isCached = await installCachedHistory(threadId, signal, options)
  if (signal.aborted || isCached !== undefined) return isCached ?? false
  const bundle = await fetchThreadHistoryBundle(threadId)
  return !signal.aborted && installThreadHistoryBundle(threadId, bundle, options)
}

/**
 * Shows a paired host's thread from the browser's cache. Undefined if there is none, or if the
 * thread changed meanwhile.
 */
async function installCachedHistory(
  threadId: string,
  signal: AbortSignal,
  options: { beforeInstall?: () => boolean } = {},
): Promise<LoadResult | undefined> {
  const findThread = () => useAppStore.getState().threads.find(({ id }) => id === threadId)
  const version = () => useAppStore.getState().runtimeStructuralVersionByThread[threadId]
  const thread = findThread()
  if (!thread || !isBrowserHost()) return undefined
  const versionAtStart = version()
  const cached = await restoreCachedRemoteThreadSnapshot(thread)
  const current = findThread()
  const { remoteServerId: owner, remoteId } = cached?.thread ?? {}
  const isUsable =
    version() === versionAtStart && current?.remoteServerId === owner && current?.remoteId === remoteId
  if (!cached || !isUsable || signal.aborted || isHistoryHydrated(threadId)) return undefined
  if (cached.runtimeNotice && owner && !readThreadRuntimeNotice(threadId)) {
    recordThreadRuntimeNotice(threadId, owner, cached.runtimeNotice as RuntimeNotice)
  }
  return installThreadHistoryBundle(threadId, bundleOfSnapshot(cached), { ...options, provisional: true })
}
