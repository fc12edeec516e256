import { useEffect } from 'react'
import { askToDiscard } from './askToDiscard.ts'

let editedForms = 0

/** For a form that stands on a page. One in a dialog tells its `Modal`. */
export function useAskedBeforeLeaving(isEdited: boolean): void {
  useEffect(() => {
    if (!isEdited) return
    editedForms += 1
    return () => void (editedForms -= 1)
  }, [isEdited])
}

/** A phone's way back from a page: at once, unless something typed there would be lost. */
export function leavePage(leave: () => void): void {
  if (editedForms === 0) leave()
  else void askToDiscard().then((isConfirmed) => isConfirmed && leave())
}
