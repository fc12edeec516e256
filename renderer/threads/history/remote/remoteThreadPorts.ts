import { isConnectionLive } from '../../../runtime/connections/hostEventSocketRegistry.ts'
import { isCatalogSyncRetired } from '../../../runtime/catalogSync/catalogSync.ts'
import { requestCatalogOrderRefresh } from '../../../runtime/catalogSync/paintPass.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { loadOlderRemoteTurns } from '../loadOlderRemoteTurns.ts'
import type { HistoryLoadOutcome, HistoryLoadOptions, ThreadPorts } from '../../ports.ts'
import { hostAdapterForThreadId } from '../../../remote/adapters/hostAdapterFor.ts'
import { browserThreadSnapshots } from '../../../remote/browserClient/threadSnapshots.ts'
import { installRemoteThreadHistory } from './installRemoteThreadHistory.ts'
import { resumeThreadHistoryChanges } from './resumeThreadHistoryChanges.ts'
import { scheduleServerRefresh } from '../../../remote/connect/refresh.ts'

/**
 * How often to try to read a history. Reads fail while the connection is being replaced, or when requests get
 * lost.
 */
const MAX_ATTEMPTS = 4
const FIRST_PAUSE_MS = 500

/** The functions with which threads read their histories from the hosts that own them. */
export const remoteThreadPorts = {
  loadThreadHistoryFromHost: loadThreadHistory,
  historyResumeProvider: {
    resume: resumeThreadHistoryChanges,
    resumeAuthority: (threadId) => hostAdapterForThreadId(threadId)?.historyResumeAuthority,
  },
  loadOlderTurns: loadOlderRemoteTurns,
  browserThreadSnapshots,
  requestCatalogOrderRefresh: (connectionKey, kind) => {
    if (!isCatalogSyncRetired(connectionKey)) return requestCatalogOrderRefresh(connectionKey, kind)
    scheduleServerRefresh(connectionKey, { includeAgentStatuses: false })
  },
} satisfies Partial<ThreadPorts>

async function loadThreadHistory(
  threadId: string,
  options: HistoryLoadOptions & { signal: AbortSignal },
): Promise<HistoryLoadOutcome> {
  let outcome: HistoryLoadOutcome = { kind: 'stale' }
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const thread = getThread(threadId)
    if (!thread || options.signal.aborted) return { kind: 'stale' }
    const { page, ...again } = options
    outcome = await installRemoteThreadHistory(thread, attempt === 0 && page ? options : again)
    // A request may get lost although the connection still works. Repeat it then, because without a
    // reconnect, nothing else would load the history.
    const isLost = outcome.kind === 'offline' && isConnectionLive(thread.remoteServerId ?? '')
    if (!isLost && outcome.kind !== 'stale') break
    if (isLost && attempt < MAX_ATTEMPTS - 1) await pause(FIRST_PAUSE_MS * 2 ** attempt)
  }
  const { remoteServerId } = getThread(threadId) ?? {}
  const isLive = isConnectionLive(remoteServerId ?? '')
  if (outcome.kind === 'offline' && isLive) return { kind: 'failed', error: outcome.error }
  const hasFailed = outcome.kind === 'failed' || outcome.kind === 'stale'
  // Report `offline` instead of a failure while the connection is being replaced: `recoverWatchedThreads`
  // reads the history again once the new one is open.
  return hasFailed && remoteServerId && !isLive ? { kind: 'offline' } : outcome
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
