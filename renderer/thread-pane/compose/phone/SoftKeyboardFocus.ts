import {
  afterTwoFrames,
  composerKeyboardOffset,
  focusWithoutScroll,
  isKeyboardPrimer,
  isPrimerBlurLeavingComposer,
  nextFrame,
  primeKeyboard,
  recallKeyboardHeight,
  rememberKeyboardHeight,
  takePrimedText,
} from '../../../shell/phone/keyboardFocusShared.ts'
import { lockScrollForKeyboard, unlockScrollForKeyboard } from '../../../shell/phone/keyboardScrollLock.ts'
import { armGhostTapGuard, prolongGhostTapGuard } from './armGhostTapGuard.ts'

/** Anything smaller is a browser toolbar, not a keyboard. */
const MIN_KEYBOARD_HEIGHT = 120
const RISING_KEYBOARD_HEIGHT = 24
const STABLE_MS = 80
const PROBE_LIMIT_MS = 700
const SETTLE_MS = 500
/**
 * Within this time, events count as the same touch, because one touch causes both a `touchstart` and a
 * `pointerdown` event.
 */
const SAME_TOUCH_MS = 700

const INPUT_ANCHOR = '[data-composer-input-anchor]'

export type KeyboardGeometry = { liftOffset: number; visibilityOffset: number }

export type SoftKeyboardState = { inputFocused: boolean; measuringKeyboard: boolean; liftOffset: number }

export type SoftKeyboardHost = {
  isAndroid: boolean
  isCoarse: () => boolean
  /**
   * Renders the effects of `change` synchronously, because the composer must be in place when the keyboard
   * starts to move.
   */
  flush: (change: () => void) => void
  onChange: (state: SoftKeyboardState) => void
  /** `instant` means without an animation, which would conflict with the keyboard that is about to move. */
  onExpand: (how: 'animated' | 'instant') => void
  onProbeStart: () => void
  /**
   * Called after `onExpand('instant')`, once the editor has the focus or it is clear that it won't get it.
   */
  onGuardedFocusEnd: () => void
  onKeyboardDismiss: () => void
}

/**
 * Opens a phone's keyboard for the composer without the page jumping. If the keyboard's position is known,
 * the editor is focused directly. If not, a hidden input (the primer) opens the keyboard, and the editor gets
 * the focus once the keyboard has stopped moving.
 */
export class SoftKeyboardFocus {
  readonly #root: HTMLElement
  readonly #host: SoftKeyboardHost
  readonly #listening = new AbortController()
  #geometry: KeyboardGeometry = { liftOffset: 0, visibilityOffset: 0 }
  #isFocused = false
  /** Set while a hidden input has the focus, to find out where the keyboard will be. */
  #probe: { lift: number; limit: number; stable?: number } | undefined
  /**
   * Set if focusing the hidden input didn't open a keyboard, for example because there is a hardware one.
   * Until a keyboard is seen, the input isn't used again, and the composer isn't moved up.
   */
  #isProbeFutile = false
  #expectsFocusOut = false
  #expectsKeyboardGone = false
  /**
   * Set for a moment after the editor was focused by code, because browsers tend to remove that focus again.
   */
  #settling: number | undefined
  #focusedByTouchAt = -Infinity
  #controlPressedAt = -Infinity
  /** Whether the keyboard was opened for the composer. False if the focus went to something else. */
  #ownsKeyboard: boolean

  constructor(root: HTMLElement, host: SoftKeyboardHost) {
    this.#root = root
    this.#host = host
    this.#ownsKeyboard = this.#isInComposer(document.activeElement)
    const options = { capture: true, passive: false, signal: this.#listening.signal }
    root.addEventListener('touchstart', (event) => this.#handlePress(event, 'touch'), options)
    root.addEventListener('pointerdown', (event) => this.#handlePress(event, event.pointerType), options)
    root.addEventListener('focusin', (event) => this.#handleFocusIn(event), options)
    document.addEventListener('focusout', (event) => this.#handleFocusOut(event), options)
  }

  focusComposer(pointerType?: string): void {
    const isFinger = pointerType ? pointerType !== 'mouse' : this.#host.isCoarse()
    if (isFinger) this.#focusGuarded()
    else this.#focusDirectly()
  }

  dismissKeyboard(): void {
    this.#expectsFocusOut = false
    this.#letGo()
    const focused = document.activeElement
    if (focused instanceof HTMLElement && (this.#root.contains(focused) || isKeyboardPrimer(focused)))
      focused.blur()
  }

  setGeometry(geometry: KeyboardGeometry): void {
    const wasShown = this.#keyboardOffset > 0
    this.#geometry = geometry
    if (this.#keyboardOffset > 0) {
      this.#isProbeFutile = this.#expectsKeyboardGone = false
      if (!this.#probe) rememberKeyboardHeight(this.#host.isAndroid ? this.#keyboardOffset : this.#liftOffset)
    } else if (wasShown && this.#expectsKeyboardGone) {
      this.#expectsKeyboardGone = false
    } else if (wasShown) {
      this.#letGo()
      if (this.#ownsKeyboard) this.#host.onKeyboardDismiss()
    }
    if (this.#probe && geometry.visibilityOffset > RISING_KEYBOARD_HEIGHT) {
      clearTimeout(this.#probe.stable)
      this.#probe.stable = window.setTimeout(() => this.#finishProbe(), STABLE_MS)
    }
    this.#publish()
  }

  dispose(): void {
    this.#listening.abort()
    this.#letGo()
  }

  get #keyboardOffset(): number {
    return asKeyboard(this.#geometry.visibilityOffset)
  }

  get #liftOffset(): number {
    return asKeyboard(this.#geometry.liftOffset)
  }

  get #input(): HTMLElement | null {
    return this.#root.querySelector(`${INPUT_ANCHOR} :is([contenteditable=true], textarea)`)
  }

  #isInComposer(target: unknown): boolean {
    return target instanceof Element && this.#root.contains(target) && target.closest(INPUT_ANCHOR) !== null
  }

  #hasControlTakenFocus(): boolean {
    const focused = document.activeElement
    return focused !== document.body && !isKeyboardPrimer(focused) && !this.#isInComposer(focused)
  }

  #handlePress(event: Event, pointerType: string): void {
    if (!this.#isInComposer(event.target)) {
      this.#controlPressedAt = performance.now()
      return
    }
    if (pointerType === 'mouse') {
      if (this.#host.isCoarse() && this.#focusDirectly()) event.preventDefault()
    } else if (performance.now() - this.#focusedByTouchAt < SAME_TOUCH_MS || this.#focusGuarded()) {
      this.#focusedByTouchAt = performance.now()
      event.preventDefault()
      event.stopPropagation()
      armGhostTapGuard()
    }
  }

  #focusDirectly(): boolean {
    if (!this.#input || this.#isInComposer(document.activeElement)) return false
    this.#showFocused(() => this.#host.onExpand('animated'))
    focusAtEnd(this.#input)
    return true
  }

  /**
   * Focuses the editor without the page jumping. Returns false if that isn't needed. The browser then handles
   * the touch, and places the caret.
   */
  #focusGuarded(): boolean {
    const input = this.#input
    const hadFocus = this.#isInComposer(document.activeElement)
    if (!input || (hadFocus && (this.#keyboardOffset > 0 || this.#isProbeFutile))) return false
    lockScrollForKeyboard(input)
    if (this.#probe) {
      primeKeyboard(this.#root)
      return true
    }
    const isCold =
      Boolean(window.visualViewport) &&
      this.#keyboardOffset === 0 &&
      !this.#host.isAndroid &&
      !this.#isProbeFutile
    this.#expectsFocusOut = hadFocus && isCold
    this.#expectsKeyboardGone = true
    if (isCold) {
      const lift = recallKeyboardHeight()
      this.#probe = { lift, limit: window.setTimeout(() => this.#finishProbe(), PROBE_LIMIT_MS) }
      this.#showFocused(() => (lift > 0 ? this.#host.onExpand('instant') : this.#host.onProbeStart()))
      takePrimedText(this.#root)
      primeKeyboard(this.#root)
    } else {
      this.#settle()
      this.#showFocused(() => this.#host.onExpand('instant'))
      focusAtEnd(input)
      this.#host.onGuardedFocusEnd()
    }
    return true
  }

  #finishProbe(): void {
    this.#endProbe()
    rememberKeyboardHeight(this.#liftOffset)
    this.#isProbeFutile = this.#keyboardOffset === 0
    this.#settle()
    prolongGhostTapGuard()
    this.#showFocused(() => this.#host.onExpand('instant'))
    afterTwoFrames(() => {
      const typed = takePrimedText(this.#root)
      if (this.#isFocused && this.#hasControlTakenFocus()) {
        this.#ownsKeyboard = false
        this.#letGo()
      } else if (this.#isFocused) {
        focusAtEnd(this.#input)
        if (typed) document.execCommand('insertText', false, typed)
      }
      this.#host.onGuardedFocusEnd()
    })
  }

  #handleFocusIn({ target }: FocusEvent): void {
    if (!this.#isInComposer(target)) return
    if (this.#host.isCoarse()) lockScrollForKeyboard(this.#input)
    this.#isFocused = this.#ownsKeyboard = true
    this.#publish()
  }

  #handleFocusOut(event: FocusEvent): void {
    // The user may have pressed a control of the composer whose menu is still loading when the keyboard
    // closes. That must not collapse the composer.
    const wasControlPressed = performance.now() - this.#controlPressedAt < SAME_TOUCH_MS
    const staysOwner = !event.relatedTarget && !wasControlPressed
    if (this.#probe && isPrimerBlurLeavingComposer(event, (element) => this.#isInComposer(element))) {
      this.#ownsKeyboard = staysOwner
      return this.#letGoAfterClick()
    }
    if (!this.#isInComposer(event.target) || this.#isInComposer(event.relatedTarget)) return
    if (this.#expectsFocusOut) {
      this.#expectsFocusOut = false
    } else if (this.#settling === undefined || event.relatedTarget) {
      // If another element takes the focus, the user has pressed that element, even if the editor was only
      // just focused. The keyboard then no longer belongs to the composer.
      this.#ownsKeyboard = staysOwner
      this.#letGoAfterClick()
    } else {
      nextFrame(
        () => this.#isFocused && !this.#isInComposer(document.activeElement) && focusAtEnd(this.#input),
      )
    }
  }

  /**
   * Waits until a pressed control has received its click. If the composer moved down with the keyboard before
   * the finger is lifted, the click would miss the control.
   */
  #letGoAfterClick(): void {
    nextFrame(() => {
      const focused = document.activeElement
      if (this.#isFocused && !isKeyboardPrimer(focused) && !this.#isInComposer(focused)) this.#letGo()
    })
  }

  #settle(): void {
    clearTimeout(this.#settling)
    this.#settling = window.setTimeout(() => (this.#settling = undefined), SETTLE_MS)
  }

  #endProbe(): void {
    clearTimeout(this.#probe?.limit)
    clearTimeout(this.#probe?.stable)
    this.#probe = undefined
  }

  #letGo(): void {
    clearTimeout(this.#settling)
    this.#settling = undefined
    unlockScrollForKeyboard()
    if (this.#probe) this.#host.onGuardedFocusEnd()
    this.#endProbe()
    this.#isFocused = false
    this.#publish()
  }

  #showFocused(tellHost: () => void): void {
    this.#host.flush(() => {
      tellHost()
      this.#isFocused = this.#ownsKeyboard = true
      this.#publish()
    })
  }

  #publish(): void {
    const liftOffset = composerKeyboardOffset({
      focused: this.#isFocused,
      probing: this.#probe !== undefined,
      coldProbeLift: this.#probe?.lift ?? 0,
      keyboardOffset: this.#liftOffset,
      recalledHeight: this.#host.isAndroid || this.#isProbeFutile ? 0 : recallKeyboardHeight(),
    })
    this.#host.onChange({
      inputFocused: this.#isFocused,
      measuringKeyboard: this.#probe !== undefined,
      liftOffset,
    })
  }
}

const asKeyboard = (offset: number) => (offset > MIN_KEYBOARD_HEIGHT ? offset : 0)

function focusAtEnd(input: HTMLElement | null): void {
  if (!input) return
  focusWithoutScroll(input)
  if (input.isContentEditable) getSelection()?.collapse(input, input.childNodes.length)
  const scrollToEnd = () => document.activeElement === input && input.scrollTo({ top: input.scrollHeight })
  scrollToEnd()
  nextFrame(scrollToEnd)
}
