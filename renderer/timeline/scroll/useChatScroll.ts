/*
 * Creates one `ChatScroll` per mounted conversation and joins it to the list, the container and
 * React state. The list drives it through `listProps`, while `connect` fills in what it needs from
 * outside. Both write to one mutable object that `ChatScroll` reads through a function, so parts
 * that arrive later need no new instance.
 */
import { useCallback, useRef, useState, type WheelEvent } from 'react'
import { ChatScroll, type ChatScrollSurroundings } from './ChatScroll.ts'

export type ChatScrollLink = ReturnType<typeof useChatScroll>

/**
 * Connects a conversation's list to its `ChatScrollContainer`. Spread `listProps` on the list, pass the whole
 * result to the container, and keep the list invisible until `isSettled`. Remount it for another
 * conversation.
 */
export function useChatScroll() {
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const contentRef = useRef<HTMLElement | null>(null)
  const [isLayoutReady, setLayoutReady] = useState(false)
  const [isSettled, setSettled] = useState(false)
  const markSettled = useCallback(() => setSettled(true), [])

  // This state has no setter, so the `ChatScroll`, its callbacks and the shared surroundings keep
  // their identity on every render until the list is remounted.
  const [joined] = useState(() => {
    const around: ChatScrollSurroundings = {
      scroller: null,
      follow: undefined,
      jumpToEnd: () => {},
      showButton: () => {},
      clearPromptAnchor: () => {},
    }
    const scroll = new ChatScroll(() => around)
    const listProps = {
      setScrollContainer: setScroller,
      scrollContentRef: contentRef,
      onContentHeightChange: scroll.onContentHeightChange,
      onVirtualizerLayoutChange: scroll.beginVirtualizerLayoutChange,
      onLiveVirtualizerLayoutChange: scroll.beginLiveVirtualizerLayoutChange,
      onInitialLayoutReady: () => setLayoutReady(true),
      onNewPrompt: scroll.anchorToPrompt,
      onPromptScrollWrite: scroll.noteProgrammaticScroll,
      registerVirtualScrollToBottom(jumpToEnd: (() => void) | null) {
        // The list passes null to withdraw its function. An empty function takes its place, so
        // callers needn't check.
        around.jumpToEnd = jumpToEnd ?? (() => {})
      },
      onPointerDownCapture: scroll.markUserScrollIntent,
      onKeyDownCapture: scroll.markUserScrollIntent,
      onWheelCapture({ deltaY }: WheelEvent) {
        // A `deltaY` of 0, as in a sideways turn, also counts as towards the end. Only an upward
        // turn, such as -40, stops following the end.
        if (deltaY >= 0) return scroll.markUserScrollTowardEnd()
        scroll.markUserScrollIntent()
        scroll.disableStickToBottom()
      },
    }
    const connect = (parts: Partial<ChatScrollSurroundings>) => void Object.assign(around, parts)
    return { scroll, listProps, connect }
  })

  return { ...joined, scroller, contentRef, isLayoutReady, isSettled, markSettled }
}
