import { markRuntimeHistoryCoverageLost } from '../../runtime/history/historyScans.ts'
import { isRendererRuntimeInterestWireCovered } from '../../runtime/interests.ts'

/**
 * Hosts leave out the events of threads that nobody watches. When one is watched after all, its history must reach the
 * messages that came without it; otherwise it has a hole, and is read again.
 */
export function createAwaitedSequences(options: {
  appliedSequence: (threadId: string) => number | undefined
  isRecovering: (threadId: string) => boolean
  recover: (threadId: string) => void
}) {
  const { appliedSequence, isRecovering, recover } = options
  const awaited = new Map<string, number>()
  const awaitedAtRecovery = new Map<string, number>()

  /** `coveredSequence`: what the thread's history was just found to reach. */
  function check(threadId: string, coveredSequence?: number) {
    const sequence = awaited.get(threadId)
    if (sequence === undefined || isRecovering(threadId)) return
    const applied = Math.max(coveredSequence ?? 0, appliedSequence(threadId) ?? 0)
    // Nothing of the thread was applied yet: its first read will tell.
    if (applied === 0) return
    if (applied >= sequence) awaited.delete(threadId)
    else if (isRendererRuntimeInterestWireCovered(threadId)) recover(threadId)
  }

  return {
    check,
    noteOmission(threadId: string, sequence: number | undefined) {
      markRuntimeHistoryCoverageLost(threadId)
      if (sequence === undefined) return
      if (!isRecovering(threadId) && !isRendererRuntimeInterestWireCovered(threadId)) return
      awaited.set(threadId, Math.max(sequence, awaited.get(threadId) ?? 0))
      check(threadId)
    },
    noteRecoveryStart(threadId: string) {
      const sequence = awaited.get(threadId)
      if (sequence === undefined) awaitedAtRecovery.delete(threadId)
      else awaitedAtRecovery.set(threadId, sequence)
    },
    /** What was read since has everything that was awaited when the read began. */
    noteRecovered(threadId: string) {
      check(threadId, awaitedAtRecovery.get(threadId))
      awaitedAtRecovery.delete(threadId)
    },
    clear() {
      awaited.clear()
      awaitedAtRecovery.clear()
    },
  }
}
