import { type MouseEvent, useEffect, useEffectEvent } from 'react'
import { useAppStore } from '../../state/app/store.ts'

const CURRENT = '[aria-current]:not([aria-current=false])'
const ROWS = `${CURRENT}, .sidebar-row`
/**
 * Buttons that don't close the sidebar, because they only act on a row, or lead to pages with their own
 * sidebar.
 */
const LEADS_ELSEWHERE = '[data-row-controls], [data-leads-to-lists]'

/**
 * Closes a sidebar that covers the content as soon as the user has selected something in it. Otherwise, the
 * sidebar would hide what they have selected.
 */
export function useCloseAfterChoice(isOverlay: boolean, collapse: () => void) {
  const leave = useEffectEvent(collapse)
  useEffect(() => (isOverlay ? useAppStore.subscribe((state) => state.view, leave) : undefined), [isOverlay])

  return ({ target }: MouseEvent) => {
    if (!isOverlay || !(target instanceof Element) || target.closest(LEADS_ELSEWHERE)) return
    // Check this in the next frame, because a row that the user has selected is only marked as current once
    // the page has rendered.
    requestAnimationFrame(() => {
      const chosen = target.closest(ROWS)
      if (chosen?.matches(CURRENT) || chosen?.querySelector(CURRENT)) collapse()
    })
  }
}
