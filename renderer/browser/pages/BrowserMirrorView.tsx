import { type KeyboardEvent, type PointerEvent, useEffect, useEffectEvent, useRef } from 'react'
import type { BrowserInput } from '../../contracts/wire/frames.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { useResolvedTheme } from '../../frame/provider/resolvedTheme.ts'
import { t } from '../../frame/text/t.ts'
import { clamp } from '../../frame/util/clamp.ts'
import type { ThemeAppearance } from '../../theme/deriveThemePalette.ts'
import {
  pauseBrowserMirror,
  resizeBrowserMirror,
  resumeBrowserMirror,
  sendBrowserMirrorInput,
  unwatchBrowserMirror,
  useBrowserMirrorStore,
  watchBrowserMirror,
} from '../tabs/useBrowserMirrorStore.ts'
import { holdsCommandKey } from '../panel/browserShortcut.ts'
import { isCharacter } from './keyInput.ts'
import { createMirrorTyping, MIRROR_KEY_NAMES } from './mirrorTyping.ts'
import { PageQuestionDialog } from './PageQuestionDialog.tsx'
import { mirrorPointToPage, wheelPixels } from './pagePoint.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

const MIRROR_TAP_SLOP = 8
const MIRROR_TAP_MAX_MS = 600

const EDITS: Readonly<Record<string, Extract<BrowserInput, { kind: 'edit' }>['action'] | undefined>> = {
  a: 'select-all',
  c: 'copy',
  x: 'cut',
  z: 'undo',
  y: 'redo',
}

type Gesture = {
  pointerId: number
  start: { x: number; y: number }
  /** Where the pointer was pressed, in the window's coordinates. `start` is the same point on the page. */
  touched: { x: number; y: number }
  last: { x: number; y: number }
  startedAt: number
  hasScrolled: boolean
}

/**
 * Shows the active tab of the host's browser in windows that only mirror it, such as on a phone. Sends taps,
 * scrolling and keys to it.
 */
export function BrowserMirrorView({
  activeTabId,
  visible,
}: {
  activeTabId: string | null
  visible: boolean
}) {
  const shown = useBrowserMirrorStore(({ frame }) => (frame?.tabId === activeTabId ? frame : null))
  const status = useBrowserMirrorStore((state) => state.status)
  const question = useBrowserMirrorStore((state) => state.question)
  const view = useRef<HTMLDivElement>(null)
  const image = useRef<HTMLImageElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const gesture = useRef<Gesture>(undefined)

  const appearance = useResolvedTheme()
  useEffect(() => (visible ? followSize(view.current!, appearance) : undefined), [visible, appearance])
  useEffect(() => {
    if (!visible) return pauseBrowserMirror()
    const followPage = () => (document.hidden ? pauseBrowserMirror() : resumeBrowserMirror())
    watchBrowserMirror()
    document.addEventListener('visibilitychange', followPage)
    return () => {
      document.removeEventListener('visibilitychange', followPage)
      unwatchBrowserMirror()
    }
  }, [visible])

  const pointAt = (x: number, y: number) =>
    shown && mirrorPointToPage(image.current?.getBoundingClientRect(), shown.metadata, x, y)

  // The last tap, and its number in a series of quick ones. Pointer events don't contain a click count.
  const lastTap = useRef({ at: 0, x: 0, y: 0, clicks: 0 })
  const press = (event: PointerEvent<HTMLDivElement>) => {
    const point = pointAt(event.clientX, event.clientY)
    if (!point) return
    view.current?.focus({ preventScroll: true })
    event.currentTarget.setPointerCapture(event.pointerId)
    const { pointerId, timeStamp: startedAt, clientX: x, clientY: y } = event
    gesture.current = {
      pointerId,
      start: point,
      touched: { x, y },
      last: point,
      startedAt,
      hasScrolled: false,
    }
  }
  const move = (event: PointerEvent) => {
    const current = gesture.current
    const point = pointAt(event.clientX, event.clientY)
    if (current?.pointerId !== event.pointerId || !point) return
    const { start, touched, last } = current
    const isStill =
      Math.hypot(point.x - start.x, point.y - start.y) < MIRROR_TAP_SLOP ||
      // On a phone, the page may be scaled down so much that a finger always moves by more than these few
      // pixels of the page. So it is also a tap if the finger hardly moved on the screen.
      (event.pointerType === 'touch' &&
        Math.hypot(event.clientX - touched.x, event.clientY - touched.y) < MIRROR_TAP_SLOP)
    if (!current.hasScrolled && isStill) return
    const [deltaX, deltaY] = [last.x - point.x, last.y - point.y]
    gesture.current = { ...current, last: point, hasScrolled: true }
    if (deltaX || deltaY) sendBrowserMirrorInput({ kind: 'scroll', ...start, deltaX, deltaY })
  }
  const release = (event: PointerEvent) => {
    const current = gesture.current
    if (current?.pointerId !== event.pointerId) return
    gesture.current = undefined
    const isTap =
      event.type === 'pointerup' &&
      !current.hasScrolled &&
      event.timeStamp - current.startedAt <= MIRROR_TAP_MAX_MS
    const point = isTap && pointAt(event.clientX, event.clientY)
    if (!point) return
    const { timeStamp: at, clientX: x, clientY: y } = event
    const { clicks, ...last } = lastTap.current
    const isAgain =
      event.pointerType === 'mouse' && at - last.at < 500 && Math.hypot(x - last.x, y - last.y) < 5
    lastTap.current = { at, x, y, clicks: isAgain ? (clicks % 3) + 1 : 1 }
    sendBrowserMirrorInput({ kind: 'tap', ...point, clicks: lastTap.current.clicks })
    // Focus the hidden text field, which sends all following keys to the page. On a phone, this also opens
    // the keyboard.
    field.current?.focus({ preventScroll: true })
  }

  const scroll = useEffectEvent((event: WheelEvent) => {
    const point = pointAt(event.clientX, event.clientY)
    if (!point) return
    event.preventDefault()
    sendBrowserMirrorInput({ kind: 'scroll', ...point, ...wheelPixels(event, shown!.metadata.deviceHeight) })
  })
  useEffect(() => {
    const element = view.current
    const listener = (event: WheelEvent) => scroll(event)
    element?.addEventListener('wheel', listener, { passive: false })
    return () => element?.removeEventListener('wheel', listener)
  }, [])

  useEffect(() => (field.current ? createMirrorTyping(field.current, sendBrowserMirrorInput) : undefined), [])

  const pressKey = (event: KeyboardEvent) => {
    const chosen = holdsCommandKey(event) && EDITS[commandLetter(event)]
    const action = chosen === 'undo' && event.shiftKey ? 'redo' : chosen
    if (action) {
      event.preventDefault()
      return void sendBrowserMirrorInput({ kind: 'edit', action })
    }
    if (event.ctrlKey || event.metaKey || event.altKey) return
    const key = MIRROR_KEY_NAMES[event.key]
    const isInField = event.target === field.current
    // The hidden text field sends its keys itself, because it must also handle on-screen keyboards.
    if (isInField) return
    if (key) sendBrowserMirrorInput({ kind: 'key', key })
    else if (isCharacter(event.key)) sendBrowserMirrorInput({ kind: 'insert-text', text: event.key })
    else return
    event.preventDefault()
  }

  return (
    <>
      <div
        ref={view}
        role="application"
        aria-label={t('Browser')}
        tabIndex={0}
        className="absolute inset-0 touch-none bg-surface-secondary outline-none select-none"
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        // Touch screens send this event after a tap. It would take the focus from the field and close the
        // keyboard.
        onMouseDown={(event) => event.preventDefault()}
        onKeyDown={pressKey}
      >
        {shown && (
          <img
            ref={image}
            src={shown.dataUrl}
            alt=""
            draggable={false}
            className="size-full object-contain"
          />
        )}
        {/* Use a `textarea`, because an `input` would join pasted lines. */}
        <textarea
          ref={field}
          tabIndex={-1}
          aria-label={t('Browser')}
          autoCapitalize="off"
          autoComplete="off"
          autoCorrect="off"
          spellCheck={false}
          className="pointer-events-none absolute top-0 left-0 size-px resize-none opacity-0"
        />
        <MirrorVeil reason={status?.status === 'unavailable' ? (status.reason ?? '') : undefined}>
          {activeTabId !== null && !shown && <CenteredLoader />}
        </MirrorVeil>
      </div>
      {/* Render this dialog outside the view above. Otherwise, keys that are typed in it would be sent to
          the page. */}
      <PageQuestionDialog
        question={question}
        onAnswer={({ paths: _paths, ...answer }) => sendBrowserMirrorInput({ kind: 'answer', ...answer })}
      />
    </>
  )
}

/**
 * How long the view's size must stay the same before it is sent, such as while the keyboard opens. Each new
 * size makes the remote page update its layout.
 */
const SETTLED_MS = 150

function followSize(element: HTMLElement, appearance: ThemeAppearance): () => void {
  const measure = () => {
    const { clientWidth: width, clientHeight: height } = element
    const pixelRatio = clamp(devicePixelRatio, { min: 0.5, max: 4 })
    if (width && height) resizeBrowserMirror({ width, height, pixelRatio, appearance })
  }
  measure()
  let timer: ReturnType<typeof setTimeout> | undefined
  const watcher = new ResizeObserver(() => {
    clearTimeout(timer)
    timer = setTimeout(measure, SETTLED_MS)
  })
  watcher.observe(element)
  return () => {
    clearTimeout(timer)
    watcher.disconnect()
  }
}

function MirrorVeil({ reason, children }: { reason: string | undefined; children: React.ReactNode }) {
  if (reason === undefined) return children
  return (
    <div className="absolute inset-0 bg-content">
      <EmptyState title={t("The page can't be shown.")} description={reason}>
        <Button variant="secondary" onPress={watchBrowserMirror}>
          {t('Try again')}
        </Button>
      </EmptyState>
    </div>
  )
}
