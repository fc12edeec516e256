import { useEffect, type RefObject } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { subscribeDismissAll } from '../overlays/dismissAll.ts'
import { clearFindHighlights } from './findInPage.ts'

/**
 * Puts the caret into a find bar at each opening by the user, which gives a new token. When the bar goes, it takes its highlights along, and the focus is back
 * where it was.
 */
export function useFindBarChrome(
  input: RefObject<HTMLInputElement | null>,
  openToken: number,
  close: () => void,
): void {
  useEffect(() => {
    const before = document.activeElement
    return () => {
      // The user may have gone elsewhere by a press.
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
