import { useEffect } from 'react'
import type { DragArea } from './dragArea.ts'

const EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/**
 * Remembers a press that begins before the drag library has loaded, so that the press can still start a drag.
 */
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
