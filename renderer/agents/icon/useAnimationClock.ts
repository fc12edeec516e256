import { type RefObject, useEffect, useRef } from 'react'
import { joinAnimationClock, type Motion } from './animationClock.ts'

type Moving = HTMLElement | SVGElement

/** Moves the element's background. The class `quorvane-shimmer` gives text a background to move. */
export const useShimmerRef = <T extends Moving = HTMLSpanElement>(isEnabled: boolean) =>
  useMotion(useRef<T>(null), 'shimmer', isEnabled)

/** Lets the paths inside the element fade in turn. */
export const usePulsingPathsRef = <T extends Moving = SVGSVGElement>(isEnabled: boolean) =>
  useMotion(useRef<T>(null), 'pulse', isEnabled)

export const useScanBandRef = <T extends Moving = HTMLSpanElement>(isEnabled: boolean) =>
  useMotion(useRef<T>(null), 'scan', isEnabled)

function useMotion<T extends Moving>(ref: RefObject<T | null>, motion: Motion, isEnabled: boolean) {
  useEffect(() => {
    const element = ref.current
    if (!isEnabled || !element) return undefined
    const leave = joinAnimationClock(element, motion)
    return () => {
      leave()
      // Else a finished icon would keep the last frame's faded paths.
      if (motion === 'pulse') element.querySelectorAll('path').forEach(({ style }) => (style.opacity = ''))
    }
  }, [ref, motion, isEnabled])
  return ref
}
