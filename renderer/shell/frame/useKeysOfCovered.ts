import { type RefObject, useEffect } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'

/** Keeps the keys from what the region floats over, where nobody would see them arrive, and gives them back afterwards. */
export function useKeysOfCovered(regionRef: RefObject<HTMLElement | null>, isFloating: boolean): void {
  useEffect(() => {
    const region = regionRef.current
    const shell = region?.closest('.quorvane-shell')
    if (!isFloating || !region || !shell) return undefined
    let covered: Element | undefined
    function takeKeys() {
      const focused = document.activeElement
      // Safari and fingers press a button without giving it the focus: nothing has it, and Escape would reach nobody.
      if (focused !== document.body) {
        // Dialogs and menus lie over the region, and stand beside the shell.
        if (!focused || !shell!.contains(focused) || region!.contains(focused)) return
        // The sidebar lies over a panel that floats, too.
        if (focused.closest('[data-floating]')) return
        covered = focused
      }
      region!.focus({ preventScroll: true })
    }
    takeKeys()
    // The menu that the panel was opened from gives the focus back only once it has gone.
    shell.addEventListener('focusin', takeKeys)
    return () => {
      shell.removeEventListener('focusin', takeKeys)
      requestAnimationFrame(() => {
        const focused = document.activeElement
        const isUnclaimed =
          focused === document.body || focused === region || (region.inert && region.contains(focused))
        if (isUnclaimed && covered instanceof HTMLElement) focusAtCaret(covered)
      })
    }
  }, [regionRef, isFloating])
}
