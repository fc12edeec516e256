import { useSyncExternalStore } from 'react'
import { isCoarseInput, useCoarseInput } from './viewport.ts'

/** A keyboard on the screen covers far more. That much goes to the bar that tablets show for a real one. */
const BAR_PX = 150

let wasUsed = false
const subscribers = new Set<() => void>()

/** Keyboards on glass have no Shift+Enter, so there Enter starts a new line. But a tablet may have a real one. */
export function useEnterSends(): boolean {
  const isTouch = useCoarseInput()
  const hasKeys = useSyncExternalStore(followKeys, () => wasUsed)
  return !isTouch || hasKeys
}

/** Whether a field that gets the focus would bring up a keyboard, and cover half of the screen. */
export const hasKeyboardOnGlass = (): boolean => isCoarseInput() && !wasUsed

export const useKeyboardOnGlass = (): boolean => !useEnterSends()

function followKeys(subscriber: () => void): () => void {
  if (subscribers.size === 0) {
    window.addEventListener('keydown', noteKeyboard, true)
    window.visualViewport?.addEventListener('resize', noteCover)
  }
  subscribers.add(subscriber)
  return () => {
    subscribers.delete(subscriber)
    if (subscribers.size > 0) return
    window.removeEventListener('keydown', noteKeyboard, true)
    window.visualViewport?.removeEventListener('resize', noteCover)
  }
}

function noteKeyboard({ key, code }: KeyboardEvent): void {
  // Enter and Backspace of a keyboard on the screen may look like real ones.
  if (code !== '' && key.length > 1) return
  // With letters they can't tell where the key lies.
  note(code !== '' && !isCovered())
}

/** Who has taken the real one off is shown the other before the first letter. */
function noteCover(): void {
  if (isCovered()) note(false)
}

function isCovered(): boolean {
  const { height, scale } = window.visualViewport ?? { height: innerHeight, scale: 1 }
  return innerHeight - height * scale >= BAR_PX
}

function note(isReal: boolean): void {
  if (isReal === wasUsed) return
  wasUsed = isReal
  for (const tell of subscribers) tell()
}
