import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import {
  readThreadRuntimeNotice,
  recordThreadRuntimeNotice,
  type RuntimeNotice,
} from '../../runtime/history/runtimeNotices.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { ports, type HistoryLoadOptions } from '../ports.ts'
import { scheduleRuntimeWindowCompaction } from '../runtime/compaction.ts'
import { isHistoryHydrated, markHistoryHydrated, newestLoadOf, startNewestLoad } from './historyLoads.ts'
import { reportHistoryFailure } from './reportHistoryFailure.ts'
import { restoreCachedRemoteThreadSnapshot } from './restoreCachedRemoteThreadSnapshot.ts'
import {
  bundleOfSnapshot,
  fetchThreadHistoryBundle,
  installThreadHistoryBundle,
  isThreadWithoutHost,
} from './threadHistoryBundle.ts'

type LoadResult = boolean | 'deferred'

/** Resolves true once the thread's newest history is there. The first call reads it, the others wait for it. */
export async function ensureThreadHistoryHydrated(
  threadId: string,
  options: HistoryLoadOptions = {},
): Promise<boolean> {
  if (isHistoryHydrated(threadId)) return true
  const running = newestLoadOf(threadId)
  if (running) return (await running.promise) && !running.abort.signal.aborted
  return loadNewestHistory(threadId, options)
}

/** Reads the newest history again, whatever the thread shows. */
export function reloadThreadHistory(threadId: string, options: HistoryLoadOptions = {}): Promise<boolean> {
  return loadNewestHistory(threadId, options)
}

function loadNewestHistory(threadId: string, options: HistoryLoadOptions): Promise<boolean> {
  const { runtimeItemIdsByThread, setRuntimeHydrationStatus } = useAppStore.getState()
  if (!runtimeItemIdsByThread[threadId]?.length) setRuntimeHydrationStatus(threadId, 'pending')
  return startNewestLoad(threadId, async ({ signal }) => {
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

/** Something else installed the history, or a newer load took over, which then has the say. */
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
  options: HistoryLoadOptions,
): Promise<LoadResult> {
  return ports.loadThreadHistoryFromHost
    ? readFromOwningHost(threadId, signal, options, ports.loadThreadHistoryFromHost)
    : readFromWindowHost(threadId, signal, options)
}

async function readFromOwningHost(
  threadId: string,
  signal: AbortSignal,
  options: HistoryLoadOptions,
  load: NonNullable<typeof ports.loadThreadHistoryFromHost>,
): Promise<LoadResult> {
  const outcome = await load(threadId, { ...options, signal })
  if (signal.aborted) return false
  switch (outcome.kind) {
    case 'installed':
      return true
    case 'absent':
      if (isThreadWithoutHost(threadId)) return 'deferred'
      if (options.beforeInstall && !options.beforeInstall()) return false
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
  { beforeInstall }: HistoryLoadOptions,
): Promise<LoadResult> {
  const versionAtStart = useAppStore.getState().runtimeStructuralVersionByThread[threadId]
  const findThread = () => useAppStore.getState().threads.find(({ id }) => id === threadId)
  const thread = findThread()
  const restored = thread && isBrowserHost() ? await restoreCachedRemoteThreadSnapshot(thread) : undefined
  if (signal.aborted) return false

  const current = findThread()
  const isUsable =
    restored !== undefined &&
    useAppStore.getState().runtimeStructuralVersionByThread[threadId] === versionAtStart &&
    current?.remoteServerId === restored.thread.remoteServerId &&
    current?.remoteId === restored.thread.remoteId
  const cached = isUsable ? restored : undefined
  const owner = cached?.thread.remoteServerId
  if (cached?.runtimeNotice && owner && !readThreadRuntimeNotice(threadId)) {
    recordThreadRuntimeNotice(threadId, owner, cached.runtimeNotice as RuntimeNotice)
  }
  const bundle = cached ? bundleOfSnapshot(cached) : await fetchThreadHistoryBundle(threadId)
  if (signal.aborted) return false
  return installThreadHistoryBundle(threadId, bundle, {
    provisional: cached !== undefined,
    ...(beforeInstall && { beforeInstall }),
  })
}
