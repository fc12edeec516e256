import { useAppStore } from '../../state/app/store.ts'
import { isTextField } from '../phone/useKeyboardOffset.ts'

/**
 * The composer of a thread may come seconds after the thread was opened. A field to which the user has gone meanwhile
 * keeps the focus: an address that was being typed would be lost, and its rest would go into the message. Returns the end
 * of that.
 */
export function letFieldsKeepFocus(): () => void {
  const handleFocus = ({ target }: FocusEvent) => {
    const { pendingComposerFocusThreadId: threadId, clearComposerFocusRequest } = useAppStore.getState()
    if (!threadId || !(target instanceof Element) || !isTextField(target)) return
    if (!target.closest('[data-quorvane-composer]')) clearComposerFocusRequest(threadId)
  }
  document.addEventListener('focusin', handleFocus)
  return () => document.removeEventListener('focusin', handleFocus)
}
