import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { FindBar } from '../../../shell/find/FindBar.tsx'
import { findTextRanges, scrollRangeIntoView, setFindHighlights } from '../../../shell/find/findInPage.ts'
import { useChatFindStore } from '../../../shell/find/useChatFindStore.ts'
import { useFindBarChrome } from '../../../shell/find/useFindBarChrome.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { locateThread } from '../../../threads/actions/input/locateThread.ts'
import { loadRuntimeItemThroughHistory } from '../../../threads/history/reachItem.ts'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import type { ScrollToIndex } from '../../../timeline/list/ConversationTimelineList.tsx'
import { FrameChain } from '../../../timeline/scroll/FrameChain.ts'
import { findConversationMatches, findOlderMatches, type FindMatch } from './findConversationMatches.ts'
import { useHistoryMatches } from './useHistoryMatches.ts'

/**
 * How long to keep scrolling to a match. A single attempt isn't enough, because the list waits a little
 * before it scrolls to a row.
 */
const REACHING_MS = 1200
const USER_SCROLLS = ['wheel', 'pointerdown', 'touchstart', 'keydown'] as const

type Props = {
  threadId: string
  entries: readonly TimelineEntry[]
  scroller: HTMLElement | null
  beforeScroll: () => void
  scrollToIndex: ScrollToIndex
}

export function ConversationFindBarHost(props: Props) {
  const isOpen = useChatFindStore((state) => state.activeThreadId === props.threadId)
  return isOpen ? <ConversationFindBar {...props} /> : null
}

function ConversationFindBar({ threadId, entries, scroller, beforeScroll, scrollToIndex }: Props) {
  const find = useChatFindStore()
  const { query, caseSensitive, found, goTo } = find
  const input = useRef<HTMLInputElement>(null)
  useFindBarChrome(input, find.openToken, find.close)

  const version = useAppStore((state) => state.runtimeStructuralVersionByThread[threadId])
  const history = useHistoryMatches(threadId, query, caseSensitive)
  const matches = useMemo(() => {
    const items =
      (version !== undefined && useAppStore.getState().runtimeItemsByIdByThread[threadId]) || undefined
    return [
      ...findOlderMatches(history.matches, items ?? {}),
      ...findConversationMatches(
        entries,
        items ?? {},
        query,
        caseSensitive,
        locateThread(threadId)?.projectLocation,
      ),
    ]
  }, [threadId, entries, version, query, caseSensitive, history.matches])
  const currentIndex = placeAmong(matches, found)
  const current = matches[currentIndex]
  const isLoaded = current?.itemIndex !== undefined
  useEffect(() => {
    // Remember this match as the current one, so that matches which the host finds later don't move the view.
    if (current) goTo(current)
  }, [current, goTo])
  const step = (by: number) => {
    const next = matches[(currentIndex + by + matches.length) % matches.length]
    if (next) goTo(next)
  }

  const rowOfCurrent = () =>
    current && scroller?.querySelector(`[data-item-id="${CSS.escape(current.itemId)}"]`)
  const highlight = useEffectEvent((shouldReveal: boolean) => {
    if (!scroller) return
    const row = rowOfCurrent()
    const inRow = row ? findTextRanges(row, query, caseSensitive) : []
    const isCut = row?.querySelector('[data-begins-at-match]')
    const range = current && (inRow[isCut ? 0 : current.occurrence] ?? inRow.at(-1))
    setFindHighlights(findTextRanges(scroller, query, caseSensitive), range)
    if (range && shouldReveal) scrollRangeIntoView(scroller, range, { horizontally: true })
  })
  const goToCurrentRow = useEffectEvent(() => {
    if (current?.itemIndex === undefined) return
    beforeScroll()
    if (!rowOfCurrent()) void scrollToIndex(current.itemIndex, { align: 'center' })
  })

  useEffect(() => {
    if (!current?.itemId || isLoaded) return undefined
    let isWanted = true
    void loadRuntimeItemThroughHistory(threadId, current.itemId, () => isWanted)
      .catch(() => false)
      .then((isThere) => {
        if (isWanted && !isThere) toast.warning(t("The match couldn't be found in this conversation."))
      })
    return () => {
      isWanted = false
    }
  }, [threadId, current?.itemId, isLoaded])

  // Scroll only when another match becomes the current one, not when rows are added or the user scrolls.
  useEffect(() => {
    const frames = new FrameChain()
    const reach = () => {
      goToCurrentRow()
      highlight(true)
    }
    reach()
    // Scroll to the match again in the next frames: rows may move once they are measured, and collapsed
    // content needs a moment to open.
    frames.start(...Array.from({ length: 6 }, () => reach))
    // Keep scrolling to the match for a while: once the list has measured a row, it scrolls to the row's
    // middle, and the match may be far above that.
    const checks = setInterval(reach, 100)
    const stop = () => {
      frames.cancel()
      clearInterval(checks)
    }
    const end = setTimeout(stop, REACHING_MS)
    for (const type of USER_SCROLLS) scroller?.addEventListener(type, stop, { passive: true })
    return () => {
      stop()
      clearTimeout(end)
      for (const type of USER_SCROLLS) scroller?.removeEventListener(type, stop)
    }
  }, [current?.itemId, current?.occurrence, isLoaded, query, caseSensitive, scroller])

  useEffect(() => {
    if (!scroller) return undefined
    const frame = new FrameChain()
    const repaint = () => frame.coalesce(() => highlight(false))
    const observer = new MutationObserver(repaint)
    observer.observe(scroller, { childList: true, subtree: true })
    return () => {
      observer.disconnect()
      frame.cancel()
    }
  }, [scroller])

  return (
    <FindBar
      ref={input}
      className="absolute end-4 top-2 z-20 max-w-[calc(100%-2rem)]"
      placeholder={t('Find in conversation')}
      query={query}
      caseSensitive={caseSensitive}
      matchCount={matches.length}
      isSearching={history.isSearching}
      matchCountCapped={history.hasFailed}
      emptyText={history.hasFailed ? t("Messages couldn't be searched.") : undefined}
      currentIndex={currentIndex}
      onQueryChange={find.setQuery}
      onToggleCaseSensitive={find.toggleCaseSensitive}
      onNext={() => step(1)}
      onPrev={() => step(-1)}
      onClose={find.close}
    />
  )
}

/**
 * Returns the index of the current match. If there is no current match yet, returns the first one in the
 * loaded part of the conversation, or else the one closest to that part.
 */
function placeAmong(matches: readonly FindMatch[], found: Pick<FindMatch, 'itemId' | 'occurrence'> | null) {
  const known =
    found === null
      ? -1
      : matches.findIndex(
          ({ itemId, occurrence }) => itemId === found.itemId && occurrence === found.occurrence,
        )
  if (known >= 0) return known
  const firstLoaded = matches.findIndex(({ itemIndex }) => itemIndex !== undefined)
  return firstLoaded >= 0 ? firstLoaded : matches.length - 1
}
