import { useState } from 'react'

type Options = {
  /** Each new value opens the picker; one that comes while it is disabled waits. */
  openSignal?: number
  isDisabled?: boolean
  /** Not told when a signal opens the picker: its sender knows. */
  onOpenChange?: (isOpen: boolean) => void
}

export function usePickerOpenState({ openSignal, isDisabled = false, onOpenChange }: Options) {
  const [state, setState] = useState({ isOpen: false, openings: 0 })
  const change = (isOpen: boolean) => setState({ isOpen, openings: state.openings + Number(isOpen) })

  // A signal opens once. Else a picker that was opened by a command would open again whenever it is enabled again.
  const [answered, setAnswered] = useState(openSignal)
  if (openSignal !== answered && !isDisabled) {
    setAnswered(openSignal)
    if (openSignal && !state.isOpen) change(true)
  }

  function setOpen(isOpen: boolean): void {
    if (isOpen === state.isOpen) return
    change(isOpen)
    onOpenChange?.(isOpen)
  }
  return { ...state, setOpen }
}
