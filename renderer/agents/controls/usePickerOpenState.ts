import { useState } from 'react'

type Options = {
  /** A new value opens the picker. If the picker is disabled, it opens once it is enabled. */
  openSignal?: number
  isDisabled?: boolean
  /** Not called when `openSignal` opens the picker. */
  onOpenChange?: (isOpen: boolean) => void
}

export function usePickerOpenState({ openSignal, isDisabled = false, onOpenChange }: Options) {
  const [state, setState] = useState({ isOpen: false, openings: 0 })
  const change = (isOpen: boolean) => setState({ isOpen, openings: state.openings + Number(isOpen) })

  // Each signal opens the picker only once. Otherwise, it would open again whenever it is enabled again.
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
