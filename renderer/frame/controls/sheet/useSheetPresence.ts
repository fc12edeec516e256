import { useEffect, useEffectEvent, useState } from 'react'

/**
 * How long a closing sheet stays on the page. The closing animation in the style sheet must not take longer.
 */
const CLOSE_MS = 200

interface SheetPresenceOptions {
  isOpen: boolean | undefined
  closing: boolean | undefined
  onClose: () => void
}

/**
 * Tracks whether a bottom sheet is visible or closing. A caller that controls the sheet passes `isOpen`, or
 * `closing` if it also runs the closing animation itself. Without either, the sheet closes by itself and then
 * calls `onClose`.
 */
export function useSheetPresence({ isOpen, closing, onClose }: SheetPresenceOptions) {
  const [phase, setPhase] = useState<'shown' | 'leaving' | 'hidden'>(isOpen === false ? 'hidden' : 'shown')
  const [lastOpen, setLastOpen] = useState(isOpen)
  if (isOpen !== lastOpen) {
    setLastOpen(isOpen)
    if (isOpen) setPhase('shown')
    else if (isOpen === false && phase === 'shown') setPhase('leaving')
  }

  const leave = useEffectEvent(() => {
    setPhase('hidden')
    if (isOpen === undefined) onClose()
  })
  useEffect(() => {
    if (phase !== 'leaving') return
    const timer = setTimeout(leave, CLOSE_MS)
    return () => clearTimeout(timer)
  }, [phase])

  const isClosing = phase === 'leaving' || closing === true
  const requestClose = () => {
    if (isClosing) return
    if (isOpen !== undefined || closing !== undefined) onClose()
    else setPhase('leaving')
  }
  return { isShown: phase !== 'hidden', isClosing, requestClose }
}
