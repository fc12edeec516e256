import { useEffect } from 'react'
import type { DragArea } from './dragArea.ts'

const EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/** Keeps the press that is under way for a toolkit that is still loading: it starts that drag when it comes. */
export function PressKeeper({ area, onPress }: { area: DragArea; onPress: () => unknown }) {
  useEffect(() => {
    const follow = (event: PointerEvent) => {
      if (event.type === 'pointermove') {
        if (area.held) area.held.move = event
      } else if (event.type === 'pointerdown') {
        area.held = { press: event }
        onPress()
      } else delete area.held
    }
    for (const name of EVENTS) addEventListener(name, follow, true)
    return () => EVENTS.forEach((name) => removeEventListener(name, follow, true))
  }, [area, onPress])
  return null
}
