/*
 * Plays a short slide when the first row of a windowed list drops out. The hook keeps the key list
 * stable and calls sync after each change to it, and the animator compares the new keys with the
 * ones it remembered. If exactly the first row has gone, its detached element is put into an
 * overlay and moves out while the remaining rows move up. One animator lives as long as the
 * component and plays at most one slide at a time.
 */
import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { prefersReducedMotion } from '../../scroll/scrollGeometry.ts'
import { useSameList } from './useSameList.ts'

const SLIDE = { duration: 200, easing: 'linear' }

/**
 * Makes the rows slide up instead of jumping when a new step pushes the oldest out of a group of steps that
 * is still running.
 */
export function useToolGroupSlideAnimation(
  currentKeys: readonly string[],
  isWindowed: boolean,
  viewportRef: RefObject<HTMLElement | null>,
) {
  // Callers build a new array on each render. Without a stable one, the layout effect would run
  // each time, and sync would cut off the slide that is playing.
  const keys = useSameList(currentKeys)
  const wrapRef = useRef<HTMLDivElement>(null)
  const isOnScreen = useRef(true)
  const [animator] = useState(createToolGroupSlideAnimator)

  useEffect(() => {
    if (!isWindowed || !wrapRef.current) return undefined
    const observer = new IntersectionObserver(
      (entries) => (isOnScreen.current = entries.at(-1)!.isIntersecting),
    )
    observer.observe(wrapRef.current)
    return () => {
      observer.disconnect()
      animator.cancel()
    }
  }, [isWindowed, animator])

  useLayoutEffect(() => {
    const isSeen = isWindowed && isOnScreen.current && !document.hidden && !prefersReducedMotion()
    animator.sync(wrapRef.current, viewportRef.current, keys, isSeen)
  }, [keys, isWindowed, animator, viewportRef])

  return { wrapRef, onRowOpenChange: animator.onRowOpenChange }
}

function createToolGroupSlideAnimator() {
  // The first row is kept as an element, because React has already removed it by the time sync
  // runs.
  let before: { keys: readonly string[]; firstRow: Element | null } | undefined
  let openRows = 0
  let stopPlaying: (() => void) | undefined

  function cancel(): void {
    stopPlaying?.()
    stopPlaying = undefined
  }

  /** React has just removed this row. Shows its element again, to fade it out above the remaining rows. */
  function play(wrap: HTMLElement, viewport: HTMLElement, departed: Element): void {
    const overlay = document.createElement('div')
    overlay.className = 'pointer-events-none absolute inset-x-0 top-0 px-1'
    overlay.inert = true
    overlay.ariaHidden = 'true'
    overlay.append(departed)
    wrap.append(overlay)
    const height = overlay.offsetHeight
    // If the departed row is 24px high, the remaining rows start 24px too low, where they were
    // before, and glide to 0, while the overlay goes from 0 to -24px.
    const slide = viewport.animate({ translate: [`0 ${height}px`, '0 0'] }, SLIDE)
    overlay.animate({ translate: ['0 0', `0 ${-height}px`], opacity: [1, 0] }, { ...SLIDE, fill: 'forwards' })
    // Use a timer, because animations never finish in a hidden window.
    const timer = setTimeout(cancel, SLIDE.duration + 50)
    stopPlaying = () => {
      clearTimeout(timer)
      slide.cancel()
      overlay.remove()
    }
  }

  return {
    cancel,
    onRowOpenChange: (isOpen: boolean): void => {
      openRows = Math.max(0, openRows + (isOpen ? 1 : -1))
      if (isOpen) cancel()
    },
    sync(
      wrap: HTMLElement | null,
      viewport: HTMLElement | null,
      keys: readonly string[],
      isEnabled: boolean,
    ): void {
      cancel()
      // Going from keys a, b, c to b, c, d matches, since b was second and is now first. The
      // element must also have left the document, otherwise play would pull a mounted row out of
      // React's tree.
      const departed =
        before?.keys[1] === keys[0] && before?.firstRow?.isConnected === false ? before.firstRow : undefined
      // Remembered even when animation is disabled, so that the next comparison starts from the
      // latest rows.
      before = { keys, firstRow: viewport?.firstElementChild ?? null }
      if (isEnabled && openRows === 0 && wrap && viewport && departed) play(wrap, viewport, departed)
    },
  }
}
