/*
 * Combines two ways of loading older history. While the content is too short to scroll, the probe
 * requests page after page; once it overflows, reaching the start requests a page directly. Both
 * depend on the hydration status: a start reached while it is pending is remembered in
 * `isDeferred`, and `measure` handles it later. Changes of rows, size or status all lead to
 * `measure`, at most once a frame.
 */
import { useLayoutEffect, useRef, useState, type SyntheticEvent } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { FrameChain } from '../scroll/FrameChain.ts'
import { createUnderfilledHistoryProbe, type StartReached } from './createUnderfilledHistoryProbe.ts'
import { useStableCallback } from './useStableCallback.ts'

/**
 * A delayed request for older history is dropped if the user has scrolled further than this from the start in
 * the meantime, in viewport heights.
 */
const DEFERRED_REACH = 0.75
const CONTROLS =
  'button, input, textarea, select, [role=button], [contenteditable]:not([contenteditable=false])'

type Inputs = {
  threadId: string
  oldestEntry: TimelineEntry | undefined
  scroller: HTMLElement | null
  onStartReached: StartReached | undefined
  onContentHeightChange: () => void
}

/** Decides when a list loads older history. */
export function useHistoryStartPaging(inputs: Inputs) {
  const { threadId, oldestEntry, scroller, onStartReached, onContentHeightChange } = inputs
  const hydration = useAppStore((state) => state.runtimeHydrationStatus[threadId])
  const firstItemId = useAppStore((state) => {
    if (!onStartReached) return undefined
    const { sparseControlIds } = getRuntimeHistoryState(threadId)
    return state.runtimeItemIdsByThread[threadId]?.find((id) => !sparseControlIds.has(id))
  })
  // While there is a hydration status, the probe gets no id, so it resets and loads nothing. The
  // first stored id is preferred to the first row's, because it also changes when a page adds no
  // row.
  const oldestEntryId = hydration ? undefined : (firstItemId ?? oldestEntry?.id)
  const groupIds = oldestEntry?.kind === 'item' ? undefined : oldestEntry?.itemIds
  const oldestGroup = groupIds && { headId: groupIds[0]!, tailId: groupIds.at(-1)! }
  const input = { threadId, oldestEntryId, oldestGroup, scroller, onStartReached }

  const [{ probe, frame }] = useState(() => ({
    probe: createUnderfilledHistoryProbe(),
    frame: new FrameChain(),
  }))
  const isDeferred = useRef(false)
  const overflows = () =>
    scroller !== null && scroller.clientHeight > 0 && scroller.scrollHeight > scroller.clientHeight
  const request = () => void Promise.resolve(onStartReached?.()).catch(ignoreFailure)

  const measure = useStableCallback(() => {
    if (!onStartReached) return
    probe.measure(input)
    if (hydration === 'failed') isDeferred.current = false
    // The request stays deferred while the id is missing or the pane is hidden. In a view of 800
    // pixels, it is then sent up to a scroll position of 600, and dropped beyond that.
    if (!isDeferred.current || !oldestEntryId || !scroller?.clientHeight) return
    isDeferred.current = false
    if (overflows() && scroller.scrollTop <= DEFERRED_REACH * scroller.clientHeight) request()
  })
  // Waits a frame, because a list that just got rows doesn't have their height yet, and seems too short.
  const measureSoon = useStableCallback(() => frame.coalesce(measure))

  // `hydration` is a dependency so that a deferred request is handled when the status changes,
  // even if the rows stay the same.
  useLayoutEffect(measureSoon, [measureSoon, oldestEntryId, oldestEntry, hydration, onStartReached])
  useLayoutEffect(() => {
    if (!scroller) return undefined
    const observer = new ResizeObserver(measureSoon)
    observer.observe(scroller)
    return () => {
      observer.disconnect()
      frame.cancel()
      // After a reset, the probe ignores the answer to a request that is still in flight.
      probe.reset()
    }
  }, [scroller, measureSoon, frame, probe])

  const handleStartReached = useStableCallback(() => {
    if (hydration === 'pending') isDeferred.current = true
    else if (overflows()) request()
    else measureSoon()
  })

  const notifyContentHeight = useStableCallback(() => {
    onContentHeightChange()
    measureSoon()
  })

  function retryUnderfilledHistory({ defaultPrevented, target }: SyntheticEvent): void {
    if (defaultPrevented || (target instanceof Element && target.closest(CONTROLS))) return
    // In a view that overflows but isn't at its start, the retry only resets the probe, which
    // considers the view filled. At the start, a failed hydration may be requested again although
    // there is no oldest id.
    if (!overflows() || scroller!.scrollTop > 1) probe.retry(input)
    else if (hydration === 'pending') isDeferred.current = true
    else if (oldestEntryId || hydration === 'failed') request()
  }

  return { handleStartReached, notifyContentHeight, retryUnderfilledHistory }
}
