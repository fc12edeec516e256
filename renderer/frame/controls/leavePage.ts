import { createContext, type Dispatch, type SetStateAction, use, useEffect, useEffectEvent } from 'react'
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
    countInDialog((count) => count + 1)
    return () => {
      editedForms.delete(form)
      countInDialog((count) => count - 1)
    }
  }, [isEdited, countInDialog])
}

/** For every way out of a page: at once, unless something typed there would be lost. */
export function leavePage(leave: () => void): void {
  if (editedForms.size === 0) return leave()
  void askToDiscard().then((isConfirmed) => {
    if (!isConfirmed) return
    for (const close of editedForms) close()
    leave()
  })
}
