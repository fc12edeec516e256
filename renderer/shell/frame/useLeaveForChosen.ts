import { type MouseEvent, useEffect, useEffectEvent } from 'react'
import { useAppStore } from '../../state/app/store.ts'

/** Beside it are buttons that act on a row and lead nowhere. */
const LEADS_SOMEWHERE = '[aria-current], [role=presentation]'

/** A sidebar that lies over the content closes when something was chosen in it: that lies underneath. */
export function useLeaveForChosen(isOverlay: boolean, collapse: () => void) {
  const leave = useEffectEvent(collapse)
  useEffect(() => (isOverlay ? useAppStore.subscribe((state) => state.view, leave) : undefined), [isOverlay])

  return ({ target }: MouseEvent) => {
    if (!isOverlay || !(target instanceof Element) || target.closest('[data-row-controls]')) return
    // Only then it says whether it is what the page shows now.
    requestAnimationFrame(() => {
      const chosen = target.closest(LEADS_SOMEWHERE)
      if (chosen?.matches('[aria-current]') || chosen?.querySelector('[aria-current]')) collapse()
    })
  }
}
