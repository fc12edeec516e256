import { type RefObject, Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { ScreenLoader } from '../deferred/ScreenLoader.tsx'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { DeferredCommandPalette } from '../deferred/deferredFeatures.ts'
import { t } from '../../frame/text/t.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'
import { readDragState, useDragSource } from '../drag/dragState.ts'
import { useKeyboardOffset } from '../phone/useKeyboardOffset.ts'
import { PaletteField, type PaletteText } from './PaletteField.tsx'
import { usePaletteStore } from './usePaletteStore.ts'

/**
 * The dialog that searches threads, messages, commands, settings and files. Its search text is empty each
 * time it opens.
 */
export function CommandPalette() {
  return usePaletteStore((state) => state.isOpen) && createPortal(<PaletteDialog />, document.body)
}

/*
 * Doesn't use the modal of the UI kit, which makes the page inert: restyling every element takes too long.
 * Nor does it blur the page, because without a graphics card the blur is rendered again for each typed
 * letter.
 */
function PaletteDialog() {
  const close = usePaletteStore((state) => state.close)
  const dialog = useRef<HTMLDivElement>(null)
  // The typed text is stored here, because the user may start typing before the list of results has loaded.
  const [text, setText] = useState('')
  const query = { text, onTextChange: setText }
  useHeldFocus(dialog)
  useClosedByBack(true, close)
  const { liftOffset } = useKeyboardOffset()
  const isDragging = useDragSource()?.type === 'thread'
  const hasDragged = useRef(false)
  useEffect(() => {
    if (isDragging) hasDragged.current = true
    else if (hasDragged.current) close()
  }, [isDragging, close])

  return (
    // Hide the palette during a drag instead of removing it, because the dragged row must stay mounted.
    <div
      data-react-aria-top-layer
      className={`quorvane-no-drag fixed inset-0 z-(--z-index-overlay) flex items-start justify-center px-2 pt-[min(12vh,80px)] [@media(max-height:30rem)]:pt-2 ${isDragging ? 'pointer-events-none opacity-0' : ''}`}
      // Keeps the end of the list above an on-screen keyboard.
      style={{ paddingBottom: liftOffset && liftOffset + 8 }}
    >
      <div aria-hidden className="absolute inset-0 touch-none bg-backdrop" onClick={close} />
      <div
        ref={dialog}
        role="dialog"
        aria-modal
        aria-label={t('Search')}
        data-overlay-surface=""
        className="relative flex max-h-[min(720px,82dvh,100%)] w-full max-w-[720px] flex-col overflow-hidden rounded-panel bg-overlay text-sm text-foreground shadow-overlay [@media(max-height:30rem)]:overflow-y-auto"
        onMouseDown={(event) => {
          // A press on a heading or a row leaves the focus in the input.
          if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
        }}
      >
        <Suspense fallback={<LoadingBody {...query} />}>
          <DeferredCommandPalette {...query} />
        </Suspense>
      </div>
    </div>
  )
}

function LoadingBody(query: PaletteText) {
  return (
    <>
      <div className="shrink-0 border-b border-border">
        <PaletteField {...query} />
      </div>
      <div className="h-40">
        <ScreenLoader />
      </div>
    </>
  )
}

/** Keeps the focus and Escape inside the dialog, and returns the focus when it closes. */
function useHeldFocus(dialog: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const { originTarget, close } = usePaletteStore.getState()
    const takeFocus = () => {
      if (!dialog.current?.contains(document.activeElement)) dialog.current?.querySelector('input')?.focus()
    }
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isComposingKey(event) || readDragState().source) return
      event.preventDefault()
      event.stopPropagation()
      close()
    }
    takeFocus()
    document.addEventListener('focusin', takeFocus)
    window.addEventListener('keydown', closeOnEscape, true)
    return () => {
      document.removeEventListener('focusin', takeFocus)
      window.removeEventListener('keydown', closeOnEscape, true)
      if (originTarget instanceof HTMLElement) focusAtCaret(originTarget)
    }
  }, [dialog])
}
