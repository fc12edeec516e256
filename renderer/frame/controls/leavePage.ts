import { createContext, type Dispatch, type SetStateAction, use, useEffect, useEffectEvent } from 'react'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { holdLayout } from '../../runtime/values/viewport.ts'
import { askToDiscard } from './askToDiscard.ts'

/** How each of them is closed, where it doesn't go with its page. */
const editedForms = new Set<() => void>()

/** Where a dialog counts the edited forms in it. */
export const EditedFormsContext = createContext<Dispatch<SetStateAction<number>>>(() => undefined)

/** For a form whose text nothing else keeps: the page that it stands on asks before it goes, and a dialog around it too. */
export function useAskedBeforeLeaving(isEdited: boolean, discard?: () => void): void {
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

/** The browser's way back, Ctrl+W and reload are its own, and so is the cross of a desktop window. */
function objectToLeaving(event: BeforeUnloadEvent): void {
  // The boot screen covers a page that it loads anew for another build: who stayed could do nothing there.
  const isCovered = document.getElementById('quorvane-boot')?.hidden === false
  if (isCovered) return
  event.preventDefault()
  // The desktop shell shows no question of the browser's: its window would just not close.
  if (hasClientCapability('nativeShell')) void offerToCloseWindow()
}

async function offerToCloseWindow(): Promise<void> {
  if (!(await askToDiscard())) return
  // Otherwise the next start would bring back what was discarded.
  for (const close of editedForms) close()
  window.removeEventListener('beforeunload', objectToLeaving)
  window.close()
}

/** For every way out of a page: at once, unless something typed there would be lost. */
export function leavePage(leave: () => void): void {
  if (editedForms.size === 0) return leave()
  // Only then has a palette that led here gone and given the focus back. The question returns it to where it finds it.
  setTimeout(async () => {
    if (!(await askToDiscard())) return
    for (const close of editedForms) close()
    leave()
  })
}
