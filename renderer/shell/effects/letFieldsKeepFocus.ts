import { useAppStore } from '../../state/app/store.ts'
import { typesText } from '../keys/keyChords.ts'
import { isTextField } from '../phone/useKeyboardOffset.ts'

/** So long the first words after a press may still land in the message that was open before. */
const HABIT_MS = 1000
/** A thread that can't be opened shows no composer, and while one is awaited, no other gets lost keys back. */
const PATIENCE_MS = 15_000

/**
 * The composer of a thread may come seconds after the thread was opened, or never. A field to which the user has gone meanwhile
 * keeps the focus: an address that was being typed would be lost, and its rest would go into the message. Returns the end
 * of that.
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
