import { useRef, useState } from 'react'

/** A tooltip that opens only if it adds something: a description, or the rest of a truncated label. */
export function useOverflowTooltip<Label extends HTMLElement = HTMLSpanElement>(hasDescription = false) {
  const labelRef = useRef<Label>(null)
  const [state, setState] = useState({ isOpen: false, labelOverflows: false })
  function onOpenChange(isAsked: boolean) {
    const label = labelRef.current
    const labelOverflows =
      label !== null && (label.scrollWidth > label.clientWidth || label.scrollHeight > label.clientHeight + 1)
    setState({ labelOverflows, isOpen: isAsked && (hasDescription || labelOverflows) })
  }
  return {
    labelRef,
    labelOverflows: state.labelOverflows,
    tooltipProps: { isOpen: state.isOpen, onOpenChange },
  }
}
