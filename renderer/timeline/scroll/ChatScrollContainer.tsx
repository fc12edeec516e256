/*
 * Links a `ChatScroll` to the DOM, to the app's stores and to the button that scrolls to the end.
 * Decisions about the position stay in `ChatScroll`: the effects here tell it when something has
 * changed, such as the newest row, a size or a touch, and it answers through `showButton`. The
 * button stays hidden until the first scroll has settled, which either `settleInitialScroll` or a
 * timer reports through `markSettled`.
 */
import { ArrowDown } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { subscribePanelResize } from '../../shell/chrome/usePanelResizeStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useComposerBubbleSlotStore } from '../list/useComposerBubbleSlotStore.ts'
import { useChatFollowController } from './chatFollowController.ts'
import type { ChatScroll } from './ChatScroll.ts'
import { isTouchDevice } from './scrollGeometry.ts'
import { settleInitialScroll } from './settleInitialScroll.ts'
import type { ChatScrollLink } from './useChatScroll.ts'

const SETTLE_FALLBACK_MS = 1200
const TOUCH_MOVE_PX = 6

type Props = {
  /** The connection to the conversation's list, as returned by `useChatScroll`. */
  link: ChatScrollLink
  /** Any key for the conversation. A new one means that another conversation was opened. */
  threadId: string
  /** Changes when the elements around the conversation change their size. */
  layoutChangeToken?: unknown
  tailEntryId: string | undefined
  tailLoaderVisible?: boolean
  initialScrollRevealDelayMs?: number
}

/**
 * Controls the scroll position of the conversation's list beside it. Renders only the button that scrolls to
 * the end.
 */
export function ChatScrollContainer(props: Props) {
  const { link, threadId, layoutChangeToken, tailEntryId, tailLoaderVisible } = props
  const { initialScrollRevealDelayMs = 0 } = props
  const { scroll, scroller, contentRef, isLayoutReady, isSettled, markSettled, connect } = link
  const follow = useChatFollowController()
  const [isButtonShown, showButton] = useState(false)

  // Must stay above the effect that calls `open()`, because layout effects run in order and
  // `open()` already uses the scroller, `follow` and `showButton` that are connected here.
  useLayoutEffect(() => {
    const clearPromptAnchor = () => useAppStore.getState().clearChatPromptAnchor(threadId)
    connect({ scroller, follow, showButton, clearPromptAnchor })
  }, [connect, scroller, follow, threadId])

  useLayoutEffect(() => {
    scroll.open()
    return () => scroll.dispose()
  }, [scroll, threadId])

  useLayoutEffect(() => {
    if (isSettled || !isLayoutReady) return undefined
    return settleInitialScroll(scroll, initialScrollRevealDelayMs, markSettled)
  }, [scroll, isSettled, isLayoutReady, initialScrollRevealDelayMs, markSettled])

  // Doesn't wait for `isLayoutReady`, so the button can appear after 1.2 seconds even if the
  // layout never becomes ready.
  useEffect(() => {
    if (isSettled || !scroller) return undefined
    const timer = setTimeout(() => {
      scroll.settle()
      markSettled()
    }, SETTLE_FALLBACK_MS)
    return () => clearTimeout(timer)
  }, [scroll, scroller, isSettled, markSettled])

  // The listed values aren't read here, they only trigger the correction. It's a layout effect, so
  // that the first correction comes before the browser paints.
  useLayoutEffect(
    () => scroll.onContentHeightChange(),
    [scroll, tailEntryId, tailLoaderVisible, layoutChangeToken],
  )
  useScrollToBottomRequests(threadId, scroll.scrollToEnd)
  useChatResizeObserver(scroller, contentRef, scroll.onContentHeightChange)
  // During a drag, `onContentHeightChange` leaves out its immediate correction, so it's called
  // once more when the resizing has ended.
  useEffect(
    () => subscribePanelResize((isResizing) => isResizing || scroll.onContentHeightChange()),
    [scroll],
  )
  useEffect(() => (scroller ? listenToScroller(scroller, scroll) : undefined), [scroller, scroll])

  const slot = useComposerBubbleSlotStore((state) => state.control[threadId])
  const isShown = isButtonShown && isSettled
  // Stays mounted while hidden, so that its opacity can fade; `inert` keeps focus and clicks away
  // from it meanwhile.
  const button = (
    <span
      inert={!isShown}
      aria-hidden={!isShown}
      className={`flex transition-opacity ${isShown ? 'pointer-events-auto' : 'opacity-0'}`}
    >
      <Button
        isIconOnly
        variant="tertiary"
        aria-label={t('Scroll to latest')}
        isDisabled={!isShown}
        className="rounded-full border border-border bg-overlay shadow-overlay"
        onPress={scroll.scrollToEnd}
      >
        <ArrowDown className="size-4" />
      </Button>
    </span>
  )
  if (slot) return createPortal(button, slot)
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-3 z-10 flex justify-center">{button}</div>
  )
}

function useScrollToBottomRequests(threadId: string, scrollToEnd: () => void): void {
  const token = useAppStore((state) => state.chatScrollToBottomTokens[threadId] ?? 0)
  // Starts with the current token, so a request from before the mount isn't answered. With 3 at
  // the mount, nothing happens until it becomes 4, for example.
  const answered = useRef(token)
  useLayoutEffect(() => {
    if (token !== answered.current) scrollToEnd()
    answered.current = token
  }, [token, scrollToEnd])
}

function useChatResizeObserver(
  scroller: HTMLElement | null,
  contentRef: RefObject<HTMLElement | null>,
  onResize: () => void,
): void {
  // Calls the latest `onResize` without being a dependency, so a new callback doesn't recreate the
  // observer.
  const handleResize = useEffectEvent(onResize)
  useLayoutEffect(() => {
    if (!scroller) return undefined
    const observer = new ResizeObserver(() => handleResize())
    observer.observe(scroller)
    // After the user has sent a prompt, there is empty space below it. That is padding, so observe the border
    // box, which includes it.
    if (contentRef.current) observer.observe(contentRef.current, { box: 'border-box' })
    return () => observer.disconnect()
  }, [scroller, contentRef])
}

function listenToScroller(scroller: HTMLElement, scroll: ChatScroll): () => void {
  const listening = new AbortController()
  const options = { passive: true, signal: listening.signal }
  scroller.addEventListener('scroll', scroll.handleScroll, options)
  if (!isTouchDevice()) return () => listening.abort()

  let startY = 0
  function handleTouchStart({ touches }: TouchEvent): void {
    startY = touches[0]?.clientY ?? 0
    scroll.setTouching(true)
  }
  function handleTouchMove({ touches }: TouchEvent): void {
    // Measured from where the touch began, not from the last move. From 300 to 310 gives 10: the
    // finger pulls the content down, so the view moves away from the end. From 300 to 304 stays
    // below the threshold and is ignored.
    const distance = (touches[0]?.clientY ?? startY) - startY
    if (Math.abs(distance) < TOUCH_MOVE_PX) return
    scroll.markUserScrollIntent()
    if (distance > 0) scroll.disableStickToBottom()
    else scroll.markUserScrollTowardEnd()
  }
  const handleTouchEnd = () => scroll.setTouching(false)
  scroller.addEventListener('touchstart', handleTouchStart, options)
  scroller.addEventListener('touchmove', handleTouchMove, options)
  scroller.addEventListener('touchend', handleTouchEnd, options)
  scroller.addEventListener('touchcancel', handleTouchEnd, options)
  return () => {
    listening.abort()
    // If the listeners go away during a touch, no `touchend` arrives. Without this call,
    // `ChatScroll` would take the finger to be still down and keep postponing its return to the
    // end.
    handleTouchEnd()
  }
}
