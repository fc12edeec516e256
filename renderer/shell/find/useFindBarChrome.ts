import { useEffect, type RefObject } from 'react'
import { subscribeDismissAll } from '../overlays/dismissAll.ts'
import { clearFindHighlights } from './findInPage.ts'

/** Puts the caret into a find bar at each opening, and takes its highlights along when it goes. */
export function useFindBarChrome(
  input: RefObject<HTMLInputElement | null>,
  openToken: number,
  close: () => void,
): void {
  useEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [input, openToken])
  useEffect(() => subscribeDismissAll(close), [close])
  useEffect(() => clearFindHighlights, [])
}
