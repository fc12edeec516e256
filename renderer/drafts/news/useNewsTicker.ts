/*
 * Moves through a planned stream of news items, by timer or on request. The stream, the place on
 * screen, the highest viewed index and the counted items live in the visit's store and not in
 * component state, so they last as long as the visit does. Rendering plans from that state and an
 * effect writes the plan back. Moving plans again from the latest state before it records the new
 * place.
 */
import { useEffect, useEffectEvent, useMemo } from 'react'
import { useStore } from 'zustand'
import type { NewsSources } from './newsItem.ts'
import type { NewsLineVisit, VisitProgress } from './newsVisits.ts'
import { type NewsEntry, newsStreamTarget, planNewsStream } from './planner/planNewsStream.ts'

const DWELL_MS = 5000
const LONG_DWELL_MS = 20_000

/** Returns the current news item, and functions to show others. Advances automatically unless `isHeld`. */
export function useNewsTicker({ progress }: NewsLineVisit, sources: NewsSources, isHeld: boolean) {
  const place = useStore(progress, ({ onScreen }) => onScreen)
  const { stream, entries } = useMemo(() => {
    // Read without subscribing, because the effect below writes the stream back. With a
    // subscription, each plan could trigger the next one.
    const { stream: planned, highestViewedIndex } = progress.getState()
    const viewedThrough = Math.max(highestViewedIndex, place.index)
    return planNewsStream(planned, sources, newsStreamTarget(viewedThrough), viewedThrough)
  }, [progress, sources, place])
  const position = positionOf(entries, place)
  const { item, slotKey } = entries[position] ?? {}

  useEffect(() => {
    // The place is rewritten only if the slot has changed, for example because the item on screen
    // is gone and another took its position. Otherwise `onScreen` stays the same object, and the
    // memo above doesn't plan again.
    progress.setState((before) => ({
      stream,
      ...(item &&
        slotKey &&
        before.onScreen.slotKey !== slotKey &&
        recordPlace(before, item.id, slotKey, position)),
    }))
    // An item reports that it was shown once per visit, even if it comes round again. It's marked
    // as counted before `onShown` runs, so a render caused by that call can't count it twice.
    if (!item || progress.getState().counted.has(item.id)) return
    progress.setState(({ counted }) => ({ counted: new Set([...counted, item.id]) }))
    item.onShown?.()
  }, [progress, stream, item, slotKey, position])

  /** Shows the news item at this position, after planning more items if needed. */
  function show(target: number, beyondTheEnd: 'first' | 'last'): void {
    const before = progress.getState()
    const viewedThrough = Math.max(before.highestViewedIndex, target)
    const plan = planNewsStream(before.stream, sources, newsStreamTarget(target), viewedThrough)
    // Past the end, the timer wraps around and the button for the next item stays at the last one:
    // with 4 entries, target 4 becomes 0 or 3.
    const end = beyondTheEnd === 'first' ? 0 : plan.entries.length - 1
    const index = target < plan.entries.length ? target : end
    const next = plan.entries[index]
    if (next) {
      progress.setState({ stream: plan.stream, ...recordPlace(before, next.item.id, next.slotKey, index) })
    }
  }

  // An effect event sees the latest position and sources, so the timer below needn't restart when
  // they change.
  const moveOn = useEffectEvent(() => show(position + 1, 'first'))
  const dwell = item?.longDwell ? LONG_DWELL_MS : DWELL_MS
  const canRotate = !isHeld && entries.length > 1
  // Each new slot starts the next wait. After a hold, the full wait begins again, not the
  // remainder.
  useEffect(() => {
    if (!canRotate) return
    const timer = setTimeout(() => moveOn(), dwell)
    return () => clearTimeout(timer)
  }, [slotKey, entries.length, dwell, canRotate])

  return {
    item,
    slotKey,
    position,
    count: entries.length,
    showPrevious: () => position > 0 && show(position - 1, 'last'),
    showNext: () => show(position + 1, 'last'),
  }
}

const recordPlace = ({ highestViewedIndex }: VisitProgress, id: string, slotKey: string, index: number) => ({
  onScreen: { id, slotKey, index },
  highestViewedIndex: Math.max(highestViewedIndex, index),
})

/** Returns the position of the current item. If it no longer exists, the next one takes its position. */
function positionOf(entries: readonly NewsEntry[], place: VisitProgress['onScreen']): number {
  const bySlot = entries.findIndex(({ slotKey }) => slotKey === place.slotKey)
  if (bySlot >= 0) return bySlot
  // The same item may have moved to another slot. If it's gone too, the old index is clamped: 5
  // with 4 entries gives 3, and an empty list gives 0.
  const byItem = entries.findIndex(({ item }) => item.id === place.id)
  return byItem >= 0 ? byItem : Math.max(0, Math.min(place.index, entries.length - 1))
}
