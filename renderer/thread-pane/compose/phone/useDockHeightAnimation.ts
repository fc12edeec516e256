/*
 * Remembers the element's last height in a ref and, when `isExpanded` changes, plays a height
 * animation from there to the newly laid out height.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

const HEIGHT_ANIMATION = { duration: 180, easing: 'cubic-bezier(0.2, 0, 0, 1)' }

/**
 * Animates a phone's composer from its previous height to the new one. Returns whether the animation is
 * running.
 */
export function useDockHeightAnimation(
  bubble: RefObject<HTMLElement | null>,
  isExpanded: boolean,
  isInstant: RefObject<boolean>,
): boolean {
  const lastHeight = useRef(0)
  const [isAnimating, setIsAnimating] = useState(false)
  useLayoutEffect(() => {
    const element = bubble.current
    if (!element) return
    // The remembered height is 0 on the first run, so the composer appears without an animation.
    const [from, to] = [lastHeight.current, element.offsetHeight]
    const moves =
      from > 0 &&
      Math.abs(to - from) > 1 &&
      !isInstant.current &&
      !matchMedia('(prefers-reduced-motion: reduce)').matches
    const animation = moves
      ? element.animate({ height: [`${from}px`, `${to}px`] }, HEIGHT_ANIMATION)
      : undefined
    // A cancelled animation doesn't fire `finish`. The next run of the effect sets the state anew.
    animation?.addEventListener('finish', () => setIsAnimating(false))
    setIsAnimating(moves)
    // Also records heights during an animation, so one interrupted at 120px on its way from 60px
    // to 200px reverses from about 120px.
    const sizes = new ResizeObserver(() => (lastHeight.current = element.offsetHeight))
    sizes.observe(element)
    return () => {
      sizes.disconnect()
      // Without this, the next run would measure the animated height instead of the final one.
      animation?.cancel()
    }
  }, [bubble, isExpanded, isInstant])
  return isAnimating
}
