/** Loads the next older page. Returning false or rejecting means that it failed. */
export type StartReached = () => Promise<boolean> | void

export type ProbeInput = {
  threadId: string
  oldestEntryId: string | undefined
  oldestGroup?: { headId: string; tailId: string }
  scroller: { clientHeight: number; scrollHeight: number } | null
  onStartReached: StartReached | undefined
}

/**
 * Loads older pages until the history fills its view, because the user can't scroll up to load them before
 * that.
 */
export function createUnderfilledHistoryProbe() {
  let threadId: string | undefined
  let requested: ProbeInput | undefined
  let latest: ProbeInput | undefined
  let blockedId: string | undefined
  let inFlight: { oldestEntryId: string } | undefined

  function reset(): void {
    requested = latest = blockedId = inFlight = undefined
  }

  function probe(input: ProbeInput, isRetry: boolean): boolean {
    const { oldestEntryId, oldestGroup, scroller, onStartReached } = input
    const { clientHeight = 0, scrollHeight = 0 } = scroller ?? {}
    const isVisible = clientHeight > 0 && Number.isFinite(clientHeight + scrollHeight)
    const isFilled = isVisible && scrollHeight > clientHeight
    if (input.threadId !== threadId || !oldestEntryId || !onStartReached || isFilled) reset()
    threadId = input.threadId
    latest = undefined
    if (!oldestEntryId || !onStartReached || isFilled || !isVisible) return false

    latest = input
    if (inFlight || requested?.oldestEntryId === oldestEntryId) return false
    const before = requested?.oldestGroup
    // The first row may be a group of many steps. If a page only adds steps to that group, the history
    // doesn't get any higher, so stop. Otherwise, this could load the whole history.
    if (
      !isRetry &&
      oldestGroup &&
      before?.tailId === oldestGroup.tailId &&
      before.headId !== oldestGroup.headId
    ) {
      block(oldestEntryId)
      return false
    }
    if (isRetry !== (blockedId === oldestEntryId)) return false

    requested = input
    blockedId = undefined
    const token = (inFlight = { oldestEntryId })
    try {
      Promise.resolve(onStartReached()).then(
        (result) => settle(token, result !== false),
        () => settle(token, false),
      )
    } catch (error) {
      settle(token, false)
      throw error
    }
    return true
  }

  function settle(token: { oldestEntryId: string }, isSuccess: boolean): void {
    if (inFlight !== token) return
    inFlight = undefined
    if (!isSuccess) block(token.oldestEntryId)
    else if (latest && latest.oldestEntryId !== token.oldestEntryId) probe(latest, false)
  }

  function block(oldestEntryId: string): void {
    requested = undefined
    blockedId = oldestEntryId
  }

  return {
    measure: (input: ProbeInput) => probe(input, false),
    /**
     * Continues to load older history after a failure, or after the probe has stopped at a long group. Call
     * it when the user scrolls up.
     */
    retry: (input: ProbeInput) => probe(input, true),
    reset,
  }
}
