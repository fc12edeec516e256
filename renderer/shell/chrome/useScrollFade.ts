/*
 * Fades the edges of a scroll area by measuring how much content lies beyond each edge and writing
 * that into two CSS variables, which a constant mask reads. The callback ref keeps the container
 * in state as well as in a ref, so the effect starts when the element mounts and starts again when
 * it's replaced. Scroll and resize events share one pending frame, and the sizes bypass React
 * state, so scrolling doesn't render.
 */
import {
  type CSSProperties,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import { clamp } from '../../frame/util/clamp.ts'

type Options = {
  /** The element that grows inside the container. */
  contentRef?: RefObject<HTMLElement | null>
  maxFadePx?: number
  /** Returns the scroll position at which the top edge needs no fade, if that isn't 0. */
  getTopFlushScrollTop?: (container: HTMLElement) => number | null | undefined
}

const MASK =
  'linear-gradient(to bottom, transparent, black var(--top-fade-size, 0px), black calc(100% - var(--bottom-fade-size, 0px)), transparent)'
const scrollFadeStyle: CSSProperties = { maskImage: MASK, WebkitMaskImage: MASK }

/** Fades the edges of a scroll area where there is more to scroll. */
export function useScrollFade<Container extends HTMLElement = HTMLDivElement>({
  contentRef,
  maxFadePx = 32,
  getTopFlushScrollTop,
}: Options = {}) {
  const scrollRef = useRef<Container | null>(null)
  const [scrollEl, setScrollEl] = useState<Container | null>(null)
  const setScrollContainer = useCallback((element: Container | null) => {
    scrollRef.current = element
    setScrollEl(element)
  }, [])
  // Reads the latest callback without being a dependency of the effect, so an inline function
  // doesn't restart the observers on each render.
  const flushPointOf = useEffectEvent((container: HTMLElement) => getTopFlushScrollTop?.(container) ?? 0)

  useEffect(() => {
    if (!scrollEl) return
    let frame: number | undefined
    const measure = () => {
      frame = undefined
      const { top, bottom } = fadeSizes(scrollEl, flushPointOf(scrollEl), maxFadePx)
      setPixels(scrollEl, '--top-fade-size', top)
      setPixels(scrollEl, '--bottom-fade-size', bottom)
    }
    const schedule = () => void (frame ??= requestAnimationFrame(measure))
    measure()
    const observer = new ResizeObserver(schedule)
    observer.observe(scrollEl)
    // The container's own box keeps its size when its content grows, so the content has to be
    // observed too.
    if (contentRef?.current) observer.observe(contentRef.current)
    scrollEl.addEventListener('scroll', schedule, { passive: true })
    return () => {
      if (frame !== undefined) cancelAnimationFrame(frame)
      observer.disconnect()
      scrollEl.removeEventListener('scroll', schedule)
    }
  }, [scrollEl, contentRef, maxFadePx])

  return { setScrollContainer, scrollRef, scrollEl, scrollFadeStyle }
}

function fadeSizes({ scrollTop, scrollHeight, clientHeight }: HTMLElement, flushPoint: number, max: number) {
  // With a flush point of 40, a position of 39 gives -1, which is clamped to 0, and 50 gives 10.
  // Below 39 the whole position counts, so 20 gives 20.
  const above = scrollTop >= flushPoint - 1 ? scrollTop - flushPoint : scrollTop
  return {
    top: clamp(Math.round(above), { min: 0, max }),
    bottom: clamp(Math.round(scrollHeight - scrollTop - clientHeight), { min: 0, max }),
  }
}

function setPixels({ style }: HTMLElement, variable: string, pixels: number): void {
  if (style.getPropertyValue(variable) !== `${pixels}px`) style.setProperty(variable, `${pixels}px`)
}
