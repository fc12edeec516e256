import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useSearchMatchTargetStore } from '../../shell/find/useSearchMatchTargetStore.ts'
import { loadRuntimeItemThroughHistory } from '../../threads/history/reachItem.ts'
import { entryItemIds, type TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import type { ScrollToIndex } from '../list/ConversationTimelineList.tsx'
import { useStableCallback } from '../list/useStableCallback.ts'
import type { ChatFollowController } from './chatFollowController.ts'
import { nextFrame } from './FrameChain.ts'
import { keepReadingPlace, readingPlaceOf, type ReadingPlace } from './readingPlaces.ts'
import type { ChatScrollLink } from './useChatScroll.ts'

const MOST_FRAMES = 30
const FRAMES_AT_REST = 3
const USER_INPUT_EVENTS = ['wheel', 'pointerdown', 'keydown'] as const

type Inputs = {
  threadId: string
  entries: readonly TimelineEntry[]
  link: ChatScrollLink
  follow: ChatFollowController
  scrollToIndex: ScrollToIndex
  /** Whether the thread's older history isn't available yet. */
  isHistoryAwaited: boolean
}

/**
 * Opens a conversation where the user stopped reading it. Returns true while it is scrolling there, and must
 * be hidden.
 */
export function useReadingPlace(inputs: Inputs): boolean {
  const { threadId, entries, link, follow, scrollToIndex, isHistoryAwaited } = inputs
  const { scroll, scroller, isSettled } = link
  // If the user has opened a search result in this thread, that is shown instead of the last reading
  // position.
  const [wanted, setWanted] = useState(() =>
    useSearchMatchTargetStore.getState().target?.threadId === threadId ? undefined : readingPlaceOf(threadId),
  )

  /** Stores the reading position. Returns false if it can't be determined yet. */
  const remember = useStableCallback((view: HTMLElement) => {
    if (wanted || !isSettled || !view.clientHeight) return false
    keepReadingPlace(threadId, scroll.isAwayFromEnd ? firstRowIn(view, entries) : undefined)
    return true
  })
  // Measuring the view makes the browser calculate the layout. So when the user leaves, only measure if the
  // view has scrolled since the reading position was stored.
  const hasMoved = useRef(true)
  useLayoutEffect(() => {
    if (!scroller) return undefined
    const noteMove = () => void (hasMoved.current = true)
    const note = () => void (hasMoved.current = !remember(scroller))
    scroller.addEventListener('scroll', noteMove)
    // Store the reading position after each scroll, not only when the conversation is closed. On a phone, the
    // conversation may already be hidden at that time, and the position can't be measured any more.
    scroller.addEventListener('scrollend', note)
    // Some browsers don't report the end of a scroll, and a phone may never resume a page in the background.
    // So store the reading position when the user leaves, too.
    const noteAtLeave = () => hasMoved.current && note()
    document.addEventListener('visibilitychange', noteAtLeave)
    addEventListener('pagehide', noteAtLeave)
    return () => {
      scroller.removeEventListener('scroll', noteMove)
      scroller.removeEventListener('scrollend', note)
      document.removeEventListener('visibilitychange', noteAtLeave)
      removeEventListener('pagehide', noteAtLeave)
      noteAtLeave()
    }
  }, [scroller, remember])

  // At first, the window may only have the cached end of a conversation, which doesn't contain the last
  // reading position. Show that end until the host has sent the rest.
  const isReady = wanted !== undefined && isSettled
  const canGo = isReady && (!isHistoryAwaited || indexOf(entries, wanted.itemId) >= 0)
  const showsEnd = isReady && !canGo
  useEffect(() => {
    if (!showsEnd) return undefined
    // While older history is loading, the user sees the end of the conversation. If they start to read or
    // type there, don't scroll to their last reading position any more.
    const stay = () => setWanted(undefined)
    for (const type of USER_INPUT_EVENTS) addEventListener(type, stay, { capture: true, passive: true })
    return () => {
      for (const type of USER_INPUT_EVENTS) removeEventListener(type, stay, { capture: true })
    }
  }, [showsEnd])

  const isLoaded = useStableCallback(({ itemId }: ReadingPlace) => indexOf(entries, itemId) >= 0)
  /** Scrolls towards the reading position. Returns true once the text is where it was. */
  const approach = useStableCallback((view: HTMLElement, place: ReadingPlace) => {
    const index = indexOf(entries, place.itemId)
    if (index < 0) return false
    scroll.leaveTheEnd()
    follow.pause()
    const row = drawnRows(view).find(({ id }) => id === entries[index]?.id)
    if (!row) {
      void scrollToIndex(index, { align: 'start' })
      return false
    }
    const block = place.block === undefined ? row.element : blocksIn(row.element)[place.block]
    const distance = block ? distanceTo(view, block, place) : row.top
    if (Math.abs(distance) < 1) return block !== undefined
    view.scrollTop += distance
    scroll.noteProgrammaticScroll(view.scrollTop)
    return false
  })

  /**
   * Scrolls to the reading position repeatedly, because the rows above it get their real heights only after
   * they were rendered, which moves it.
   */
  const stayAt = useStableCallback(
    async (view: HTMLElement, place: ReadingPlace, isWanted: () => boolean) => {
      for (let frame = 0, atRest = 0; frame < MOST_FRAMES && atRest < FRAMES_AT_REST; frame++) {
        atRest = approach(view, place) ? atRest + 1 : 0
        await nextFrame()
        if (!isWanted()) return
      }
      hasMoved.current = false
    },
  )

  const standsAtPlace = useStableCallback(() => !wanted && !hasMoved.current && scroll.isAwayFromEnd)
  const width = useRef(0)
  // When a panel opens beside the conversation, its text wraps differently, and the list only keeps whole
  // rows in place. So keep the line in place that the user was reading in a long answer.
  useLayoutEffect(() => {
    if (!scroller) return undefined
    let held: ReadingPlace | undefined
    let changes = 0
    const letGo = () => void (held = undefined)
    async function holdLine(view: HTMLElement) {
      const before = width.current
      width.current = view.clientWidth || before
      if (before === 0 || before === width.current) return
      if (standsAtPlace()) held ??= readingPlaceOf(threadId)
      const change = ++changes
      if (held) await stayAt(view, held, () => held !== undefined && change === changes)
      if (change === changes) letGo()
    }
    const observer = new ResizeObserver(() => void holdLine(scroller))
    observer.observe(scroller)
    for (const type of USER_INPUT_EVENTS) scroller.addEventListener(type, letGo, { passive: true })
    return () => {
      changes++
      observer.disconnect()
      for (const type of USER_INPUT_EVENTS) scroller.removeEventListener(type, letGo)
    }
  }, [scroller, threadId, stayAt, standsAtPlace])

  useEffect(() => {
    if (!canGo || !scroller) return undefined
    let isCurrent = true
    async function goBack(view: HTMLElement, place: ReadingPlace) {
      const isThere =
        isLoaded(place) ||
        (await loadRuntimeItemThroughHistory(threadId, place.itemId, () => isCurrent).catch(() => false))
      if (isThere && isCurrent) await stayAt(view, place, () => isCurrent)
      if (isCurrent) setWanted(undefined)
    }
    void goBack(scroller, wanted)
    return () => void (isCurrent = false)
  }, [wanted, canGo, scroller, threadId, isLoaded, stayAt])

  return wanted !== undefined && (canGo || !isSettled)
}

const indexOf = (entries: readonly TimelineEntry[], itemId: string) =>
  entries.findIndex((entry) => entryItemIds(entry).includes(itemId))

function firstRowIn(view: HTMLElement, entries: readonly TimelineEntry[]): ReadingPlace | undefined {
  const row = drawnRows(view).find(({ bottom }) => bottom > 0)
  const entry = entries.find(({ id }) => id === row?.id)
  const itemId = entry && entryItemIds(entry)[0]
  if (!row || !itemId) return undefined
  if (row.top >= 0) return { itemId, top: row.top }
  const edge = view.getBoundingClientRect().top
  const blocks = blocksIn(row.element)
  const block = blocks.findIndex((element) => element.getBoundingClientRect().bottom > edge)
  const { top, height } = (blocks[block] ?? row.element).getBoundingClientRect()
  return { itemId, top: top - edge, height, ...(block >= 0 && { block }) }
}

const blocksIn = (row: HTMLElement) => [...row.querySelectorAll('p, li, pre, tr, h1, h2, h3, h4, h5, h6')]

/**
 * Returns how far to scroll until the line that the user was reading is at its old position again, although
 * the text may now wrap differently.
 */
function distanceTo(view: HTMLElement, block: Element, { top, height }: ReadingPlace): number {
  const now = block.getBoundingClientRect()
  const scale = top < 0 && height ? now.height / height : 1
  return now.top - view.getBoundingClientRect().top - top * scale
}

/** Returns the rendered rows from top to bottom, which isn't their order in the DOM. */
function drawnRows(view: HTMLElement) {
  const edge = view.getBoundingClientRect().top
  return [...view.querySelectorAll<HTMLElement>('[data-chat-virtual-row]')]
    .map((element) => {
      const { top, bottom } = element.getBoundingClientRect()
      return { element, id: element.dataset.itemId, top: top - edge, bottom: bottom - edge }
    })
    .filter(({ top }) => top > PARKED_ABOVE_PX)
    .sort((one, other) => one.top - other.top)
}

/** A row above this position hasn't been placed yet. The list keeps such rows far above the view. */
const PARKED_ABOVE_PX = -1_000_000
