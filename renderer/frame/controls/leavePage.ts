import { createContext, type Dispatch, type SetStateAction, use, useEffect, useEffectEvent } from 'react'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { holdLayout } from '../../runtime/values/viewport.ts'
import { askToDiscard } from './askToDiscard.ts'

/**
 * Functions that close the forms with unsaved text and delete that text. Called when the user leaves the
 * page, because some forms would otherwise stay open, or later return with the discarded text.
 */
const editedForms = new Set<() => void>()

/**
 * Through this context, a form with unsaved text reports to the dialog around it. The dialog counts these
 * forms.
 */
export const EditedFormsContext = createContext<Dispatch<SetStateAction<number>>>(() => undefined)

/**
 * Use it in a form whose text is lost when the form closes. The app then asks before the user leaves the page
 * or closes the dialog around the form.
 */
export function useConfirmBeforeLeaving(isEdited: boolean, discard?: () => void): void {
  const close = useEffectEvent(() => discard?.())
  const countInDialog = use(EditedFormsContext)
  useEffect(() => {
    if (!isEdited) return
    const form = () => close()
    editedForms.add(form)
    window.addEventListener('beforeunload', objectToLeaving)
    countInDialog((count) => count + 1)
    const letLayoutGo = holdLayout()
    return () => {
      letLayoutGo()
      editedForms.delete(form)
      if (editedForms.size === 0) window.removeEventListener('beforeunload', objectToLeaving)
      countInDialog((count) => count - 1)
    }
  }, [isEdited, countInDialog])
}

/**
 * Asks before the page closes in a way that the app can't intercept: by the browser's Back, Ctrl+W, a reload,
 * or the window's close button.
 */
function objectToLeaving(event: BeforeUnloadEvent): void {
  // Don't ask whether to leave while the boot screen covers the page, which happens before a new version of
  // the app is loaded. A user who chose to stay couldn't do anything on the covered page.
  const isCovered = document.getElementById('quorvane-boot')?.hidden === false
  if (isCovered) return
  event.preventDefault()
  // The desktop shell doesn't show the browser's question, so its window would just stay open. Ask here
  // instead.
  if (hasClientCapability('nativeShell')) void offerToCloseWindow()
}

async function offerToCloseWindow(): Promise<void> {
  if (!(await askToDiscard())) return
  // Close the forms before the window. Otherwise, the next start would restore the text that the user has
  // discarded.
  for (const close of editedForms) close()
  window.removeEventListener('beforeunload', objectToLeaving)
  window.close()
}

/** Every way out of a page must call this. It asks first if typed text would be lost. */
export function leavePage(leave: () => void): void {
  if (editedForms.size === 0) return leave()
  // If the user leaves through the command palette, wait until it has closed and returned the focus. The
  // confirmation dialog remembers the focused element when it opens, and later returns the focus there.
  setTimeout(async () => {
    if (!(await askToDiscard())) return
    for (const close of editedForms) close()
    leave()
  })
}
