import { useEffect, type RefObject } from 'react'
import { clearFindHighlights } from './findInPage.ts'

/** Puts the caret into a find bar at each opening, and takes its highlights along when it goes. */
export function useFindBarChrome(input: RefObject<HTMLInputElement | null>, openToken: number): void {
  useEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [input, openToken])
  useEffect(() => clearFindHighlights, [])
}
