import { use, useEffect, useState } from 'react'
import { PanelVisibleContext } from '../../shell/chrome/panelContexts.ts'

/** Loads pictures on or near the screen first, in the order of their rows. */
export function useImageViewportPriority(isEnabled: boolean) {
  const [element, viewportRef] = useState<HTMLElement | null>(null)
  const [isNear, setIsNear] = useState(false)
  const isActive = use(PanelVisibleContext)
  useEffect(() => (isEnabled && element ? watch(element, setIsNear) : undefined), [isEnabled, element])

  function readRank(): number | undefined {
    const index = element?.closest<HTMLElement>('[data-chat-virtual-row]')?.dataset.index
    return index === undefined ? undefined : Number(index)
  }
  const priority = isEnabled && isActive && isNear ? 'foreground' : 'background'
  return { viewportRef, priority, readRank } as const
}

const watchers = new Map<Element, (isNear: boolean) => void>()
let observer: IntersectionObserver | undefined

/**
 * Calls `onChange` when the element comes near the visible area or leaves it. All pictures of the window
 * share one observer.
 */
function watch(element: Element, onChange: (isNear: boolean) => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) watchers.get(target)?.(isIntersecting)
    },
    { rootMargin: '256px' },
  )
  watchers.set(element, onChange)
  observer.observe(element)
  return () => {
    watchers.delete(element)
    observer?.unobserve(element)
  }
}
