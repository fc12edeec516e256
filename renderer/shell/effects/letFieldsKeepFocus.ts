import { useAppStore } from '../../state/app/store.ts'
import { typesText } from '../keys/keyChords.ts'
import { isTextField } from '../phone/useKeyboardOffset.ts'

/**
 * How long after a thread was opened its composer takes the focus even if the user is typing in another
 * field. They may already be writing to the opened thread, while the previous message field still has the
 * focus.
 */
const HABIT_MS = 1000
/**
 * How long to wait for the composer of an opened thread, which may never appear. Until then, no other field
 * gets lost focus back.
 */
const PATIENCE_MS = 15_000

/**
 * Cancels the focus request of a thread's composer if the user has moved to another field. The composer may
 * appear seconds after the thread was opened, or never. If it then took the focus from an address field, the
 * rest of the address would go into the message. Returns a function that stops this.
 */
export function letFieldsKeepFocus(): () => void {
  let requestedAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const awaited = () => useAppStore.getState().pendingComposerFocusThreadId
  const giveUp = () => useAppStore.getState().clearComposerFocusRequest(awaited() ?? '')

  const stopFollowing = useAppStore.subscribe(({ pendingComposerFocusThreadId: threadId }, before) => {
    if (threadId === before.pendingComposerFocusThreadId) return
    clearTimeout(timer)
    requestedAt = performance.now()
    if (threadId) timer = setTimeout(giveUp, PATIENCE_MS)
  })
  const handleFocus = ({ target }: FocusEvent) => {
    if (!awaited() || !(target instanceof Element) || !isTextField(target)) return
    if (!target.closest('[data-quorvane-composer]')) giveUp()
  }
  const handleKey = (event: KeyboardEvent) => {
    if (!awaited() || !typesText(event) || performance.now() - requestedAt < HABIT_MS) return
    if (event.target instanceof Element && isTextField(event.target)) giveUp()
  }
  document.addEventListener('focusin', handleFocus)
  document.addEventListener('keydown', handleKey, true)
  return () => {
    stopFollowing()
    clearTimeout(timer)
    document.removeEventListener('focusin', handleFocus)
    document.removeEventListener('keydown', handleKey, true)
  }
}
