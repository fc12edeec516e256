import { type RefObject, useEffect } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'

/**
 * Moves the focus into a panel that floats over the content, because the user couldn't see what they type
 * below it. Returns the focus when the panel closes.
 */
export function useFloatingRegionFocus(regionRef: RefObject<HTMLElement | null>, isFloating: boolean): void {
  useEffect(() => {
    const region = regionRef.current
    const shell = region?.closest('.quorvane-shell')
    if (!isFloating || !region || !shell) return undefined
    let covered: Element | undefined
    function takeFocus() {
      const focused = document.activeElement
      // If nothing has the focus, always take it, because Escape wouldn't reach a floating sidebar otherwise.
      // This happens in Safari and by touch, where pressing a button doesn't focus it.
      if (focused !== document.body) {
        // Leave the focus in dialogs and menus. They are above the floating panel, and outside the shell
        // element.
        if (!focused || !shell!.contains(focused) || region!.contains(focused)) return
        // The sidebar may float above this panel, so leave the focus there, too.
        if (focused.closest('[data-floating]')) return
        covered = focused
      }
      region!.focus({ preventScroll: true })
    }
    takeFocus()
    // If the user opened the panel from a menu, the menu moves the focus back to the content when it closes.
    // So take the focus again then.
    shell.addEventListener('focusin', takeFocus)
    return () => {
      shell.removeEventListener('focusin', takeFocus)
      requestAnimationFrame(() => {
        const focused = document.activeElement
        const isUnclaimed =
          focused === document.body || focused === region || (region.inert && region.contains(focused))
        if (isUnclaimed && covered instanceof HTMLElement) focusAtCaret(covered)
      })
    }
  }, [regionRef, isFloating])
}
