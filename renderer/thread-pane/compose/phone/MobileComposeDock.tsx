import {
  type CSSProperties,
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useClosedByBack } from '../../../frame/controls/closedByBack.ts'
import { isDictatingIn } from '../../../composer/voice/isDictatingIn.ts'
import { detectClientPlatform } from '../../../runtime/values/platform.ts'
import { nextFrame } from '../../../shell/phone/keyboardFocusShared.ts'
import { isTextField, useKeyboardOffset } from '../../../shell/phone/useKeyboardOffset.ts'
import { showFocusedField } from '../../../shell/phone/useRoomAboveKeyboard.ts'
import { armGhostTapGuard } from './armGhostTapGuard.ts'
import { useDockHeightAnimation } from './useDockHeightAnimation.ts'
import { useSoftKeyboardFocus } from './useSoftKeyboardFocus.ts'

/**
 * For this long after the composer was collapsed, ignore focus events: one that was still pending must not
 * expand it again.
 */
const COOLDOWN_MS = 400
const OPEN_OVERLAY = '.m-sheet, [role=menu], [role=dialog]'
const CONTROL = 'button:not(.m-compose-tap), a, input, select, [role=button]'

export type MobileComposeDockProps = {
  /** If undefined, the component manages its own state. */
  expanded?: boolean
  /** The composer never expands, and only moves above the keyboard. */
  expansionLocked?: boolean
  /**
   * Identifies the thread or draft that the composer edits. A change resets the tracking of the on-screen
   * keyboard.
   */
  keyboardKey: string
  focusOnExpand?: boolean
  collapseOnFocusLoss?: boolean
  /**
   * Whether the content behind the expanded composer can still be scrolled and tapped. A tap on it also
   * collapses the composer.
   */
  showsBehind?: boolean
  dockClassName?: string
  bubbleClassName?: string
  scrimLabel: string
  /**
   * Accessible name of the collapsed composer as a button that expands it. If undefined, it isn't a button.
   */
  collapsedTapLabel?: string
  inputHasContent?: boolean
  working?: boolean
  aboveBubble?: ReactNode
  onExpandedChange?: (isExpanded: boolean) => void
  onComposerFocusChange?: (isFocused: boolean) => void
  onDockHeightChange?: (height: number, dock: HTMLElement) => void
  children: ReactNode
}

/**
 * A phone's composer: a small bubble at the bottom, which expands above the keyboard when tapped.
 * Styled in `composeDock.css`.
 */
export function MobileComposeDock(props: MobileComposeDockProps) {
  const { expansionLocked = false, keyboardKey, collapsedTapLabel, showsBehind = false } = props
  const dock = useRef<HTMLDivElement>(null)
  const bubble = useRef<HTMLDivElement>(null)
  const [expandedFor, setExpandedFor] = useState<string>()
  const isExpanded = !expansionLocked && (props.expanded ?? expandedFor === keyboardKey)
  const isInstant = useRef(false)
  const collapsedAt = useRef(-Infinity)
  const isAnimating = useDockHeightAnimation(bubble, isExpanded, isInstant)

  function setExpanded(next: boolean) {
    if (next ? expansionLocked : isDictatingIn(bubble.current)) return
    setExpandedFor(next ? keyboardKey : undefined)
    props.onExpandedChange?.(next)
  }

  const keyboard = useSoftKeyboardFocus(bubble, keyboardKey, {
    onExpand(how) {
      isInstant.current = how === 'instant'
      setExpanded(true)
    },
    onProbeStart: () => props.onComposerFocusChange?.(true),
    onGuardedFocusEnd: () => nextFrame(() => (isInstant.current = false)),
    // Opening one of the composer's menus hides the keyboard too, but must not collapse the composer.
    onKeyboardDismiss: () => isExpanded && !document.querySelector(OPEN_OVERLAY) && setExpanded(false),
  })
  const { inputFocused, measuringKeyboard } = keyboard
  // The agent's requests are answered in fields above the composer. The composer's keyboard tracking doesn't
  // include these fields, so track the keyboard separately for them.
  const [isAnswering, setAnswering] = useState(false)
  const answerKeyboard = useKeyboardOffset(isAnswering)
  useLayoutEffect(() => {
    if (answerKeyboard.liftOffset > 0) showFocusedField(innerHeight - answerKeyboard.liftOffset)
  }, [answerKeyboard.liftOffset])
  const liftOffset = Math.max(keyboard.liftOffset, answerKeyboard.liftOffset)
  const isOpen = isExpanded || measuringKeyboard

  function collapse() {
    setExpanded(false)
    keyboard.dismissKeyboard()
  }
  useClosedByBack(isExpanded, collapse)

  const followExpansion = useEffectEvent(() => {
    if (props.focusOnExpand && !inputFocused) queueMicrotask(() => keyboard.focusComposer())
  })
  const followCollapse = useEffectEvent(() => {
    collapsedAt.current = performance.now()
    keyboard.dismissKeyboard()
  })
  useEffect(() => {
    if (!isExpanded) return
    followExpansion()
    return () => followCollapse()
  }, [isExpanded])

  const reportFocus = useEffectEvent((isFocused: boolean) => {
    props.onComposerFocusChange?.(isFocused)
  })
  const followFocusLoss = useEffectEvent(() => props.collapseOnFocusLoss && isExpanded && setExpanded(false))
  useEffect(() => {
    if (!inputFocused) return
    reportFocus(true)
    return () => {
      reportFocus(false)
      followFocusLoss()
    }
  }, [inputFocused])

  /**
   * Whether the last press was on the composer, or on anything that it has opened, such as its suggestions.
   * These are elsewhere in the DOM, but React bubbles their events to the composer.
   */
  const isOwnPress = useRef(false)
  const handleTap = useEffectEvent(({ target, defaultPrevented }: MouseEvent) => {
    // Ignore cancelled clicks, such as the second half of a double click that `guardDoubleClicks` has
    // blocked.
    const isOutside = !defaultPrevented && !isOwnPress.current && target instanceof Element
    if (isOutside && !target.closest(OPEN_OVERLAY)) collapse()
  })
  useEffect(() => {
    if (!isOpen || !showsBehind) return
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    document.addEventListener('pointerdown', () => (isOwnPress.current = false), options)
    document.addEventListener('click', (event) => handleTap(event), options)
    return () => listening.abort()
  }, [isOpen, showsBehind])

  const reportHeight = useEffectEvent(
    () => dock.current && props.onDockHeightChange?.(dock.current.offsetHeight, dock.current),
  )
  useEffect(() => {
    if (!dock.current) return
    // A new observer reports immediately. This effect creates one whenever `liftOffset` changes, so the
    // height is reported then, too.
    const sizes = new ResizeObserver(() => reportHeight())
    sizes.observe(dock.current, { box: 'border-box' })
    sizes.observe(document.documentElement)
    return () => sizes.disconnect()
  }, [liftOffset])

  const takesTaps = collapsedTapLabel !== undefined && !isExpanded && !isAnimating && !expansionLocked
  function handlePointerDown(event: PointerEvent) {
    if (!takesTaps || !isOwn(event) || (event.target as Element).closest(CONTROL)) return
    event.preventDefault()
    event.stopPropagation()
    keyboard.focusComposer(event.pointerType)
    if (event.pointerType !== 'mouse') armGhostTapGuard()
  }

  function noteField(event: FocusEvent) {
    if (isOwn(event) && isTextField(event.target)) setAnswering(!bubble.current?.contains(event.target))
  }

  function handleFocus(event: FocusEvent) {
    const isCoolingDown = performance.now() - collapsedAt.current < COOLDOWN_MS
    if (!isExpanded && !isCoolingDown && isOwn(event) && !event.target.closest('button, a, input, select'))
      setExpanded(true)
  }

  return (
    <>
      {isOpen && (
        <button
          type="button"
          className="m-compose-scrim"
          data-shows-behind={showsBehind || undefined}
          aria-label={props.scrimLabel}
          onClick={collapse}
        />
      )}
      <div
        ref={dock}
        className={`m-compose-dock ${props.dockClassName ?? ''}`}
        data-keep-clear-of-toasts
        data-expanded={isExpanded || isAnimating || undefined}
        data-collapsing={(!isExpanded && isAnimating) || undefined}
        data-compact-content={(!isExpanded && !expansionLocked) || undefined}
        data-locked={expansionLocked || undefined}
        data-lifted={(expansionLocked && liftOffset > 0) || undefined}
        data-input-has-content={props.inputHasContent || undefined}
        data-thread-working={props.working || undefined}
        data-android-runtime={detectClientPlatform() === 'android' || undefined}
        data-measuring-keyboard={(measuringKeyboard && liftOffset === 0) || undefined}
        style={{ '--m-keyboard-offset': `${liftOffset}px` } as CSSProperties}
        onPointerDownCapture={() => (isOwnPress.current = true)}
        onFocus={noteField}
      >
        {props.aboveBubble}
        <div
          ref={bubble}
          role="presentation"
          className={`m-compose-bubble ${props.bubbleClassName ?? ''}`}
          data-height-animating={isAnimating || undefined}
          onPointerDownCapture={handlePointerDown}
          onFocus={handleFocus}
        >
          {props.children}
          {takesTaps && (
            <button
              type="button"
              className="m-compose-tap"
              aria-label={collapsedTapLabel}
              onClick={() => keyboard.focusComposer()}
            />
          )}
        </div>
      </div>
    </>
  )
}

/**
 * Whether an event comes from inside the element. React also bubbles the events of the composer's sheets,
 * which are elsewhere in the DOM.
 */
const isOwn = ({ currentTarget, target }: PointerEvent | FocusEvent) => currentTarget.contains(target as Node)
