import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { t } from '../../../frame/text/t.ts'
import { FindBar } from '../../../shell/find/FindBar.tsx'
import { findTextRanges, scrollRangeIntoView, setFindHighlights } from '../../../shell/find/findInPage.ts'
import { useChatFindStore } from '../../../shell/find/useChatFindStore.ts'
import { useFindBarChrome } from '../../../shell/find/useFindBarChrome.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { TimelineEntry } from '../../../threads/projection/timelineEntries.ts'
import type { ScrollToIndex } from '../../../timeline/list/ConversationTimelineList.tsx'
import { FrameChain } from '../../../timeline/scroll/FrameChain.ts'
import { findConversationMatches } from './findConversationMatches.ts'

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
  const { query, caseSensitive, currentIndex, setMatchCount } = find
  const input = useRef<HTMLInputElement>(null)
  useFindBarChrome(input, find.openToken, find.close)

  const version = useAppStore((state) => state.runtimeStructuralVersionByThread[threadId])
  const matches = useMemo(() => {
    const items =
      version === undefined ? undefined : useAppStore.getState().runtimeItemsByIdByThread[threadId]
    return findConversationMatches(entries, items ?? {}, query, caseSensitive)
  }, [threadId, entries, version, query, caseSensitive])
  useEffect(() => setMatchCount(matches.length), [matches, currentIndex, setMatchCount])
  const current = matches[currentIndex]

  const rowOfCurrent = () =>
    current && scroller?.querySelector(`[data-item-id="${CSS.escape(current.itemId)}"]`)
  const highlight = useEffectEvent((shouldReveal: boolean) => {
    if (!scroller) return
    const row = rowOfCurrent()
    const inRow = row ? findTextRanges(row, query, caseSensitive) : []
    const range = current && (inRow[current.occurrence] ?? inRow.at(-1))
    setFindHighlights(findTextRanges(scroller, query, caseSensitive), range)
    if (range && shouldReveal) scrollRangeIntoView(scroller, range, { horizontally: true })
  })
  const goToCurrentRow = useEffectEvent(() => {
    if (!current) return
    beforeScroll()
    if (!rowOfCurrent()) scrollToIndex(current.itemIndex, { align: 'center' })
  })

  // Only another match moves the view. New rows and the user's own scrolling don't bring it back.
  useEffect(() => {
    goToCurrentRow()
    const frames = new FrameChain()
    frames.start(...Array.from({ length: 4 }, () => () => highlight(true)))
    return () => frames.cancel()
  }, [current?.itemId, current?.occurrence, query, caseSensitive, scroller])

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
      matchCount={find.matchCount}
      currentIndex={currentIndex}
      onQueryChange={find.setQuery}
      onToggleCaseSensitive={find.toggleCaseSensitive}
      onNext={find.next}
      onPrev={find.prev}
      onClose={() => {
        find.close()
        scroller?.focus({ preventScroll: true })
      }}
    />
  )
}
