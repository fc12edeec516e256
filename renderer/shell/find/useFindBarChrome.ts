import { useEffect, type RefObject } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { subscribeDismissAll } from '../overlays/dismissAll.ts'
import { clearFindHighlights } from './findInPage.ts'

/**
 * Focuses a find bar's input each time the user opens the bar, which increments `openToken`. When the bar is
 * closed, removes its highlights and returns the focus.
 */
export function useFindBarChrome(
  input: RefObject<HTMLInputElement | null>,
  openToken: number,
  close: () => void,
): void {
  useEffect(() => {
    const before = document.activeElement
    return () => {
      // Return the focus only if nothing has it now. Otherwise, the user has already moved on to another
      // element.
      if (document.activeElement === document.body && before instanceof HTMLElement) focusAtCaret(before)
    }
  }, [])
  useEffect(() => {
    if (openToken === 0) return
    input.current?.focus()
    input.current?.select()
  }, [input, openToken])
  useEffect(() => subscribeDismissAll(close), [close])
  useEffect(() => clearFindHighlights, [])
}
