import { useEffect, useEffectEvent } from 'react'
import { askToDiscard } from './askToDiscard.ts'

/** How each of them is closed, where it doesn't go with its page. */
const editedForms = new Set<() => void>()

/** For a form that stands on a page. A `Modal` does it for the one in it. */
export function useAskedBeforeLeaving(isEdited: boolean, discard?: () => void): void {
  const close = useEffectEvent(() => discard?.())
  useEffect(() => {
    if (!isEdited) return
    const form = () => close()
    editedForms.add(form)
    return () => void editedForms.delete(form)
  }, [isEdited])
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
