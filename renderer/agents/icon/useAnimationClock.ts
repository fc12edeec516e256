import { type RefObject, useEffect, useRef } from 'react'
import { joinAnimationClock, type Motion } from './animationClock.ts'

type Moving = HTMLElement | SVGElement

/** Animates the element's background. The class `quorvane-shimmer` adds such a background to text. */
export const useShimmerRef = <T extends Moving = HTMLSpanElement>(isEnabled: boolean) =>
  useMotion(useRef<T>(null), 'shimmer', isEnabled)

/** Fades the paths inside the element one after the other. */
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
      // Reset the paths. Otherwise, the icon would stay as faded as in the last frame.
      if (motion === 'pulse') element.querySelectorAll('path').forEach(({ style }) => (style.opacity = ''))
    }
  }, [ref, motion, isEnabled])
  return ref
}
