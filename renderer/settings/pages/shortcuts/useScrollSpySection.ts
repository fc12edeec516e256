/*
 * Watches the sections with an IntersectionObserver whose area is cut by 80% from below: of 1000
 * pixels, the top 200 count.
 */
import { type RefObject, useEffect, useState } from 'react'

/**
 * Returns the first section (`data-section-id`) of the container that reaches into the top fifth of the page
 * area.
 */
export function useScrollSpySection(
  ids: readonly string[],
  container: RefObject<HTMLElement | null>,
): string | undefined {
  // A new array with the same IDs gives the same key, so the observer isn't set up again.
  const key = ids.join()
  const [seen, setSeen] = useState<{ key: string; id: string | undefined }>()
  useEffect(() => {
    const blocks = [...(container.current?.querySelectorAll<HTMLElement>('[data-section-id]') ?? [])]
    // The observer reports only sections whose state changed, so the state of the others is
    // remembered here.
    const atTop = new Map<Element, boolean>()
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) atTop.set(target, isIntersecting)
        const first = blocks.find((block) => atTop.get(block))
        if (first) setSeen({ key, id: first.dataset.sectionId })
      },
      {
        root: container.current?.closest('[data-settings-scroll-area]') ?? null,
        rootMargin: '0px 0px -80% 0px',
      },
    )
    for (const block of blocks) observer.observe(block)
    return () => observer.disconnect()
  }, [key, container])
  // Until a section is reported for the current IDs, the first ID applies.
  return seen?.key === key ? seen.id : ids[0]
}
