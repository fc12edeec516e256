/*
 * Combines two signals into one flag: the document's visibility, read as an external store, and
 * recent typing in the draft that surrounds the given element.
 */
import { type RefObject, useEffect, useState, useSyncExternalStore } from 'react'

const TYPING_REST_MS = 15_000

/** Whether the user is typing or the window is hidden. Nothing should move by itself then. */
export function useIsBusyAround(element: RefObject<HTMLElement | null>): boolean {
  const isHidden = useSyncExternalStore(subscribeVisibility, () => document.hidden)
  const [isTyping, setTyping] = useState(false)
  useEffect(() => {
    // The listeners sit on the closest ancestor marked as a draft's body, so typing elsewhere
    // doesn't count. Without such an ancestor, only the visibility matters.
    const draft = element.current?.closest('[data-draft-body]')
    let rest: ReturnType<typeof setTimeout> | undefined
    const handleTyping = () => {
      setTyping(true)
      // Each event restarts the rest period: keys at 0 s and 10 s keep this true until 25 s.
      clearTimeout(rest)
      rest = setTimeout(() => setTyping(false), TYPING_REST_MS)
    }
    draft?.addEventListener('input', handleTyping)
    draft?.addEventListener('keydown', handleTyping)
    return () => {
      clearTimeout(rest)
      draft?.removeEventListener('input', handleTyping)
      draft?.removeEventListener('keydown', handleTyping)
    }
  }, [element])
  return isHidden || isTyping
}

function subscribeVisibility(onChange: () => void): () => void {
  document.addEventListener('visibilitychange', onChange)
  return () => document.removeEventListener('visibilitychange', onChange)
}
