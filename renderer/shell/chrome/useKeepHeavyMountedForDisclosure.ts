import { type TransitionEvent, useEffect, useState } from 'react'
import { useMediaQuery } from '../../frame/util/useMediaQuery.ts'

/** Keeps heavy content mounted until its container has collapsed, or at most for `fallbackMs`. */
export function useKeepHeavyMountedForDisclosure(isExpanded: boolean, { fallbackMs = 260 } = {}) {
  const isAnimated = !useMediaQuery('(prefers-reduced-motion: reduce)') && fallbackMs > 0
  const [isKept, setIsKept] = useState(isExpanded)
  if (isKept !== isExpanded && (isExpanded || !isAnimated)) setIsKept(isExpanded)

  useEffect(() => {
    if (isExpanded || !isKept) return
    const timer = setTimeout(() => setIsKept(false), fallbackMs)
    return () => clearTimeout(timer)
  }, [isExpanded, isKept, fallbackMs])

  function onCollapseTransitionEnd(event: TransitionEvent) {
    if (!isExpanded && event.target === event.currentTarget) setIsKept(false)
  }
  return { keepHeavy: isKept, onCollapseTransitionEnd }
}
