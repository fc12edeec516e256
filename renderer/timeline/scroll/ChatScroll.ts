import { isPanelResizing } from '../../shell/chrome/usePanelResizeStore.ts'
import type { ChatFollowController } from './chatFollowController.ts'
import { FrameChain } from './FrameChain.ts'
import {
  hasLeftTheEnd,
  isAtBottom,
  isPlainMove,
  isTouchDevice,
  readGeometry,
  type ScrollGeometry,
} from './scrollGeometry.ts'

const OWN_SCROLL_MS = 48
const OWN_SCROLL_PX = 4
const THREAD_OPEN_MS = 400
const RETURN_MS = 1000
const LAYOUT_CHANGE_MS = 120
const USER_INTENT_MS = 400
const HOLD_OFF_MS = 160
const MOMENTUM_MS = 250

export type ChatScrollSurroundings = {
  scroller: HTMLElement | null
  follow: ChatFollowController | undefined
  /**
   * The list's own function to scroll to its end. Only the list can tell where rows are that aren't rendered.
   */
  jumpToEnd: () => void
  showButton: (isShown: boolean) => void
  clearPromptAnchor: () => void
}

/**
 * Decides whether a conversation follows its end, and keeps it there. There are three states: the view
 * follows the end, the user has scrolled away from it, or the view is anchored at a prompt. In the last
 * state, the list controls the scroll position.
 */
export class ChatScroll {
  #around: () => ChatScrollSurroundings
  #hasOpened = false
  #isStuck = true
  #isAnchored = false
  /**
   * Whether there was empty space for the answer below the prompt that was just sent. Only then does the view
   * follow the end again by itself, once the answer has filled that space.
   */
  #hadEndSpace = false
  #isTouching = false
  #seen: ScrollGeometry = { scrollTop: 0, scrollHeight: 0, clientHeight: 0 }
  #ownScroll: { top: number; until: number } | undefined
  #until = { intent: 0, towardEnd: 0, opening: 0, layout: 0, fullLayout: 0, holdOff: 0, momentum: 0 }
  #layoutEpoch = 0
  #placeLeft = 0
  /**
   * The scroll position before the pane was hidden, to return to it afterwards. A hidden pane still changes
   * its height, which moves a view near the end.
   */
  #placeToReturnTo: { top: number; until: number } | undefined
  #followUps = new FrameChain()

  constructor(around: () => ChatScrollSurroundings) {
    this.#around = around
  }

  isStickToBottom = (): boolean => this.#isStuck
  hasRecentUserScrollIntent = (): boolean => performance.now() < this.#until.intent
  isThreadOpenSettling = (): boolean => performance.now() < this.#until.opening

  markUserScrollIntent = (): void => {
    this.#placeToReturnTo = undefined
    this.#until.intent = performance.now() + USER_INTENT_MS
  }

  markUserScrollTowardEnd = (): void => {
    this.#placeToReturnTo = undefined
    this.#until.towardEnd = performance.now() + USER_INTENT_MS
  }

  noteProgrammaticScroll = (top: number): void => {
    this.#ownScroll = { top, until: performance.now() + OWN_SCROLL_MS }
  }

  beginLiveVirtualizerLayoutChange = (): void => {
    this.#until.layout = performance.now() + LAYOUT_CHANGE_MS
  }

  beginVirtualizerLayoutChange = (): void => {
    this.beginLiveVirtualizerLayoutChange()
    this.#until.fullLayout = this.#until.layout
    this.#layoutEpoch++
  }

  /**
   * Call it when a row has changed its height. Adjusts the scroll position now and in the next two frames,
   * because the list measures its rows later.
   */
  onContentHeightChange = (): void => {
    const settle = () => this.settle()
    if (!isPanelResizing()) settle()
    if (!this.#followUps.isPending) this.#followUps.start(settle, settle)
  }

  disableStickToBottom = (): void => {
    this.#hadEndSpace = false
    if (!this.#isStuck) return
    this.#isStuck = false
    this.#followUps.cancel()
    Object.assign(this.#until, { layout: 0, fullLayout: 0, holdOff: 0, opening: 0 })
    this.#updateButton()
  }

  anchorToPrompt = (): void => {
    this.disableStickToBottom()
    this.#forgetIntent()
    this.#isAnchored = true
    this.#hadEndSpace = (this.#endSpace() ?? 0) > 0
    this.#around().follow?.resume()
    this.#updateButton()
  }

  /**
   * Call it when code scrolls to a place that the user has asked for, so that the conversation stays there
   * instead of following its end.
   */
  leaveTheEnd = (): void => {
    this.markUserScrollIntent()
    this.#isAnchored = false
    this.disableStickToBottom()
  }

  scrollToEnd = (): void => {
    this.#releaseAnchor()
    this.pinThroughList()
    const pinAgain = () => {
      if (this.#isStuck && !this.hasRecentUserScrollIntent()) this.pinThroughList()
    }
    this.#followUps.start(pinAgain, pinAgain)
  }

  /** Call it when the conversation is shown. Scrolls to its end, or to where the user left it. */
  open(): void {
    const isBack = this.#hasOpened
    this.#hasOpened = true
    if (isBack && !this.#isStuck) {
      this.#placeToReturnTo = { top: this.#placeLeft, until: performance.now() + RETURN_MS }
      return this.#returnToPlace()
    }
    this.#isAnchored = false
    this.#isStuck = true
    this.#followUps.cancel()
    this.#around().follow?.resume()
    this.#until.opening = performance.now() + THREAD_OPEN_MS
    this.pinThroughList()
  }

  dispose(): void {
    this.#placeLeft = this.#seen.scrollTop
    this.#followUps.cancel()
  }

  get isFollowing(): boolean {
    return this.#isStuck && !this.#isAnchored && !this.#isPaused
  }

  /** Whether the user has scrolled up. False while a prompt that was just sent is at the top of the view. */
  get isAwayFromEnd(): boolean {
    const { scroller } = this.#around()
    if (!scroller || this.#isStuck || (this.#isAnchored && !this.#isPaused)) return false
    return !isAtBottom(scroller, this.#endSpace())
  }

  /**
   * Changes with each movement of the layout, so it is equal in two frames once nothing moves any more.
   * Undefined while the conversation isn't visible.
   */
  get layoutStamp(): string | undefined {
    const { scroller } = this.#around()
    if (!scroller?.clientHeight) return undefined
    return `${scroller.scrollHeight} ${scroller.clientHeight} ${scroller.scrollTop} ${this.#layoutEpoch}`
  }

  get fullLayoutChangeEnd(): number {
    return this.#until.fullLayout
  }

  setTouching(isTouching: boolean): void {
    this.#isTouching = isTouching
    if (!isTouching) this.#until.momentum = performance.now() + MOMENTUM_MS
  }

  /** Corrects the scroll position. Call it after any change to the height of the conversation or the view. */
  settle(): void {
    const { scroller, follow } = this.#around()
    if (!scroller?.clientHeight) return
    if (this.#isStuck) return this.#pinIfNeeded(scroller)
    this.#returnToPlace()
    // What the user was reading may have been removed, for example by a revert. If nothing is left to scroll,
    // follow the end again.
    if (!this.#isAnchored && scroller.scrollHeight <= scroller.clientHeight) follow?.resume()
    if (this.#isAnchored && !this.#isPaused && this.#hadEndSpace && this.#endSpace() === 0) {
      this.#hadEndSpace = false
      if (!this.hasRecentUserScrollIntent()) {
        this.#releaseAnchor()
        this.pin()
      }
    } else if (!this.#isAnchored && !this.#isPaused && !this.hasRecentUserScrollIntent()) {
      this.#isStuck = isAtBottom(scroller)
    }
    this.#updateButton()
  }

  pin(): void {
    const { scroller, showButton } = this.#around()
    if (!scroller) return
    scroller.scrollTop = scroller.scrollHeight
    this.#seen = readGeometry(scroller)
    this.noteProgrammaticScroll(this.#seen.scrollTop)
    this.#isStuck = !this.#isAnchored
    showButton(false)
  }

  pinThroughList(): void {
    const { scroller, jumpToEnd } = this.#around()
    if (scroller && !isAtBottom(scroller)) {
      this.beginVirtualizerLayoutChange()
      jumpToEnd()
    }
    this.pin()
  }

  handleScroll = (): void => {
    const { scroller, follow } = this.#around()
    if (!scroller) return
    const [before, now] = [this.#seen, readGeometry(scroller)]
    this.#seen = now
    const time = performance.now()
    const cause = {
      isProgrammatic: this.#takeOwnScroll(now.scrollTop),
      hasUserIntent: this.hasRecentUserScrollIntent(),
      isLayoutChanging: time < this.#until.layout,
    }
    const isByFinger = !cause.isProgrammatic && this.#isUnderFinger
    if (isByFinger) this.#until.momentum = time + MOMENTUM_MS
    const move = cause.isProgrammatic ? 0 : now.scrollTop - before.scrollTop

    if (hasLeftTheEnd(before, now, { ...cause, hasUserIntent: cause.hasUserIntent || isByFinger })) {
      this.leaveTheEnd()
      if (!isAtBottom(now, this.#endSpace())) follow?.pause()
    } else if (move > 0 && isAtBottom(now)) {
      const isByUser = cause.hasUserIntent || time < this.#until.towardEnd || isPlainMove(before, now, cause)
      if (!this.#isPaused && !this.#isAnchored) this.#isStuck = true
      else if (isByFinger) this.#stickWithoutMoving()
      else if (isByUser) this.scrollToEnd()
    } else if (move < 0 && this.#isStuck && !isAtBottom(now) && now.clientHeight === before.clientHeight) {
      // Either the user has scrolled up, or the list has moved its rows. The next event shows which it was,
      // so don't move the view back to the end before that.
      this.#until.holdOff = time + HOLD_OFF_MS
    }
    this.#updateButton()
  }

  /**
   * Scrolls back to where the view was before its pane was hidden. Repeated, because the content may not be
   * high enough until the rows and the space below them were measured again.
   */
  #returnToPlace(): void {
    const { scroller } = this.#around()
    const place = this.#placeToReturnTo
    if (!scroller || !place) return
    if (scroller.scrollTop < place.top && performance.now() < place.until) {
      scroller.scrollTop = place.top
      this.noteProgrammaticScroll(scroller.scrollTop)
    }
    if (scroller.scrollTop >= place.top - 1) this.#placeToReturnTo = undefined
  }

  #pinIfNeeded(scroller: HTMLElement): void {
    if (scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop < 1) return this.#updateButton()
    if (this.hasRecentUserScrollIntent() && !isAtBottom(scroller)) return this.disableStickToBottom()
    if (this.#isUnderFinger || performance.now() < this.#until.holdOff) {
      // The user may be scrolling, so don't move the view now, but check again in the next frame. Once the
      // content has stopped growing, nothing else triggers this check.
      return this.#followUps.coalesce(() => this.settle())
    }
    this.pin()
  }

  #stickWithoutMoving(): void {
    this.#releaseAnchor()
    this.#isStuck = true
  }

  #releaseAnchor(): void {
    const { follow, clearPromptAnchor } = this.#around()
    this.#isAnchored = false
    if (!this.#endSpace()) clearPromptAnchor()
    this.#forgetIntent()
    follow?.resume()
  }

  #forgetIntent(): void {
    Object.assign(this.#until, { intent: 0, towardEnd: 0, holdOff: 0 })
  }

  #takeOwnScroll(top: number): boolean {
    const own = this.#ownScroll
    if (!own) return false
    const isExpired = performance.now() > own.until
    const isOwn = !isExpired && Math.abs(top - own.top) <= OWN_SCROLL_PX
    if (isOwn || isExpired) this.#ownScroll = undefined
    return isOwn
  }

  #updateButton(): void {
    const { scroller, showButton } = this.#around()
    const isAway = !this.#isStuck && !(scroller && isAtBottom(scroller, this.#endSpace()))
    // While a new prompt is scrolling to the top, hide the button that scrolls to the end, although the view
    // isn't at its end.
    const isArriving = this.#isAnchored && this.#endSpace() !== 0
    showButton(this.#isPaused || (isAway && !isArriving))
  }

  #endSpace(): number | undefined {
    const size = this.#around().scroller?.dataset.chatEndSpaceSize
    return size === undefined ? undefined : Number(size)
  }

  get #isPaused(): boolean {
    return this.#around().follow?.isFollowing() === false
  }

  get #isUnderFinger(): boolean {
    return (this.#isTouching || performance.now() < this.#until.momentum) && isTouchDevice()
  }
}
