export type RecoveryRetryScheduler = {
  /**
   * Schedules the next retry for the thread. Returns false if none is left. The next call then begins a new
   * series of retries.
   */
  schedule: (threadId: string) => boolean
  reset: (threadId: string) => void
  clear: () => void
}

type Timer = ReturnType<typeof setTimeout>

/** Schedules one retry per delay for each thread, and starts again with the first delay after a `reset`. */
export function createRecoveryRetryScheduler(
  delaysMs: readonly number[],
  fire: (threadId: string) => void,
): RecoveryRetryScheduler {
  const retries = new Map<string, { used: number; timer?: Timer }>()

  function reset(threadId: string) {
    clearTimeout(retries.get(threadId)?.timer)
    retries.delete(threadId)
  }

  return {
    schedule(threadId) {
      const used = retries.get(threadId)?.used ?? 0
      reset(threadId)
      const delay = delaysMs[used]
      if (delay === undefined) return false
      retries.set(threadId, { used: used + 1, timer: setTimeout(() => fire(threadId), delay) })
      return true
    },
    reset,
    clear: () => {
      for (const { timer } of retries.values()) clearTimeout(timer)
      retries.clear()
    },
  }
}
