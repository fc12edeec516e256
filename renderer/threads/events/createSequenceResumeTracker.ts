import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { usableRuntimeHistoryScan } from '../../runtime/history/historyScans.ts'
import { supervisorEventThreadIds } from '../../runtime/values/supervisorEventThreadIds.ts'
import { MAX_RELOAD_ATTEMPTS, RECOVERIES_AT_ONCE } from '../limits.ts'
import type { HydrationOptions } from '../history/hydration.ts'
import { ports } from '../ports.ts'
import type { RecoveryStrategy } from './createThreadRecoveries.ts'
import type { SequenceArbitration } from './RuntimeEventQueue.ts'

type SeenSequences = Partial<Record<EventSpace, number>>

/**
 * Recovers threads that have lost events. Reads only what has changed if their host supports that, or else
 * the newest part of their history. Events that arrive meanwhile wait, and are dropped if the history
 * contains them.
 */
export function createSequenceResumeTracker(options: {
  getArbitration: () => SequenceArbitration
  reloadThreadHistory: (threadId: string, options: HydrationOptions) => Promise<boolean>
  /**
   * Called when a recovery begins. The returned function is called right before the new history is installed,
   * to clear the thread for it. If that function returns false, the history isn't installed.
   */
  prepareClear: (threadId: string) => () => boolean
}) {
  const { getArbitration, reloadThreadHistory, prepareClear } = options
  const lastSeen = new Map<string, SeenSequences>()
  /**
   * Incremented when the connection is replaced. A recovery that began before must not count as successful.
   */
  let generation = 0

  async function resumeThread(threadId: string): Promise<boolean> {
    const startedIn = generation
    const isCurrent = () => generation === startedIn
    const clearThread = prepareClear(threadId)
    const answer = await ports.historyResumeProvider?.resume(
      { id: threadId },
      {
        arbitration: getArbitration(),
        isCurrent,
        lastSeenEventSeq: () => lastSeen.get(threadId)?.loopback,
      },
    )
    if (answer?.kind === 'stale') return false
    if (answer?.kind === 'applied') return answer.applied

    let historyPage = answer?.page
    for (let attempt = 0; attempt < MAX_RELOAD_ATTEMPTS; attempt++) {
      const seenBefore = { ...lastSeen.get(threadId) }
      const isInstalled = await reloadThreadHistory(threadId, {
        ...(historyPage && { historyPage }),
        beforeInstall: () => isCurrent() && clearThread(),
      })
      if (!isInstalled || !isCurrent()) return false
      const covered = coveredSequences(threadId, seenBefore)
      if (covered) return discardCovered(threadId, covered)
      historyPage = undefined
    }
    return false
  }

  /**
   * Returns up to which sequence numbers the history that was just read is complete. If the host hasn't
   * reported that, it is only known if no events arrived during the read, and otherwise undefined.
   */
  function coveredSequences(threadId: string, seenBefore: SeenSequences): SeenSequences | undefined {
    const authority = ports.historyResumeProvider?.resumeAuthority(threadId)
    const scan = authority === undefined ? undefined : usableRuntimeHistoryScan(threadId, authority)
    if (scan) return { loopback: scan.appliedSeq }
    const seen = lastSeen.get(threadId)
    const isQuiet = seen?.ipc === seenBefore.ipc && seen?.loopback === seenBefore.loopback
    return isQuiet ? seenBefore : undefined
  }

  function discardCovered(threadId: string, covered: SeenSequences): boolean {
    const { hasUnsequenced, discardThroughSequence } = getArbitration()
    // For events without a sequence number, it is unknown whether the history contains them.
    if (hasUnsequenced(threadId)) return false
    for (const [space, sequence] of Object.entries(covered) as [EventSpace, number | undefined][]) {
      if (sequence !== undefined) discardThroughSequence(threadId, sequence, space)
    }
    return true
  }

  const strategy: RecoveryStrategy = {
    preservesOpenRequests: true,
    preservesTranscript: true,
    recoverFromQueueOverflow: (threadIds) => resumeAll(threadIds, resumeThread),
    recoverFromThreadReset: (threadId) => resumeThread(threadId),
  }

  return {
    strategy,
    noteSequencedSupervisorEvent(event: HostEvent, sequence: number, space: EventSpace = 'ipc') {
      for (const threadId of supervisorEventThreadIds(event)) {
        lastSeen.set(threadId, { ...lastSeen.get(threadId), [space]: sequence })
      }
    },
    onTransportGenerationChanged() {
      generation++
      lastSeen.clear()
    },
    clearSequenceTracking: () => lastSeen.clear(),
  }
}

/** Recovers a few threads at a time, because each may read a long history. */
async function resumeAll(
  threadIds: readonly string[],
  resume: (threadId: string) => Promise<boolean>,
): Promise<boolean> {
  const waiting = [...threadIds]
  let haveAllSucceeded = true
  async function work() {
    for (let threadId = waiting.shift(); threadId !== undefined; threadId = waiting.shift()) {
      const hasSucceeded = await resume(threadId).catch(() => false)
      haveAllSucceeded &&= hasSucceeded
    }
  }
  await Promise.all(Array.from({ length: Math.min(RECOVERIES_AT_ONCE, threadIds.length) }, work))
  return haveAllSucceeded
}
