import { type MouseEvent, useEffect, useEffectEvent } from 'react'
import { useAppStore } from '../../state/app/store.ts'

const CURRENT = '[aria-current]:not([aria-current=false])'
const ROWS = `${CURRENT}, .sidebar-row`
/** Buttons that only act on a row, and the way to pages that have a sidebar of their own to choose from. */
const LEADS_ELSEWHERE = '[data-row-controls], [data-leads-to-lists]'

/** A sidebar that lies over the content closes when something was chosen in it: that lies underneath. */
export function useLeaveForChosen(isOverlay: boolean, collapse: () => void) {
  const leave = useEffectEvent(collapse)
  useEffect(() => (isOverlay ? useAppStore.subscribe((state) => state.view, leave) : undefined), [isOverlay])

  return ({ target }: MouseEvent) => {
    if (!isOverlay || !(target instanceof Element) || target.closest(LEADS_ELSEWHERE)) return
    // Only then it says whether it is what the page shows now.
    requestAnimationFrame(() => {
      const chosen = target.closest(ROWS)
      if (chosen?.matches(CURRENT) || chosen?.querySelector(CURRENT)) collapse()
    })
  }
}
