import { useEffect } from 'react'
import type { DragArea } from './dragArea.ts'

const EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/**
 * Remembers the current press while the toolkit is still loading, so that it can start the drag once it has
 * loaded.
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
