/** Asks for the next older page. False, or a rejection, means that it failed. */
export type StartReached = () => Promise<boolean> | void

export type ProbeInput = {
  threadId: string
  oldestEntryId: string | undefined
  oldestGroup?: { headId: string; tailId: string }
  scroller: { clientHeight: number; scrollHeight: number } | null
  onStartReached: StartReached | undefined
}

/** A history that is too short to scroll has no start to reach. This asks for older pages until it fills its view. */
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
    // A page that only lengthens the first group adds no row: going on could read the whole history.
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
    /** The user's move up, which alone asks again after a failure. */
    retry: (input: ProbeInput) => probe(input, true),
    reset,
  }
}
