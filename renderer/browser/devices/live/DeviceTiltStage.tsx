/*
 * Tilts its children with a CSS transform when depth is on, and shows them flat without controls
 * otherwise. A transparent slider on top catches pointer and key events, so they don't reach the
 * screen beneath. Both kinds of input end in turnTo, which keeps the tilt within its limits; a ref
 * remembers where a drag began.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react'
import { t } from '../../../frame/text/t.ts'
import { clamp } from '../../../frame/util/clamp.ts'

type Tilt = { x: number; y: number }

/**
 * In degrees: x turns around the horizontal axis, y around the vertical one.
 */
const START: Tilt = { x: -8, y: 14 }
const MAX: Tilt = { x: 30, y: 40 }
const STEP = 5
const STEPS: Record<string, Tilt | undefined> = {
  ArrowLeft: { x: 0, y: -STEP },
  ArrowRight: { x: 0, y: STEP },
  ArrowUp: { x: -STEP, y: 0 },
  ArrowDown: { x: STEP, y: 0 },
}

/**
 * Shows the screen in 3D. The user can rotate it with the pointer or keys, which aren't sent to the device.
 */
export function DeviceTiltStage({ depth, children }: { depth: boolean; children: ReactNode }) {
  const [tilt, setTilt] = useState(START)
  const drag = useRef<{ at: Tilt; tilt: Tilt }>(undefined)
  // Clamps each axis on its own: an ArrowRight at y 38 gives 43, which becomes 40.
  const turnTo = ({ x, y }: Tilt) =>
    setTilt({ x: clamp(x, { min: -MAX.x, max: MAX.x }), y: clamp(y, { min: -MAX.y, max: MAX.y }) })

  const handleKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key]
    if (!step && event.key !== 'Home') return
    // Stops the page from scrolling with these keys. Other keys keep their default behaviour.
    event.preventDefault()
    turnTo(step ? { x: tilt.x + step.x, y: tilt.y + step.y } : START)
  }
  const follow = ({ clientX, clientY }: PointerEvent) => {
    const start = drag.current
    // Moves without a pressed pointer arrive here as well and must not rotate anything.
    if (!start) return
    // Four pixels make one degree, measured from the start of the drag. From x -8 and y 14, moving
    // 40 pixels right and 20 down gives x -13 and y 24.
    turnTo({ x: start.tilt.x - (clientY - start.at.y) / 4, y: start.tilt.y + (clientX - start.at.x) / 4 })
  }
  const release = () => (drag.current = undefined)

  return (
    <div
      className="relative grid size-full min-h-0 place-items-center"
      style={depth ? { perspective: 1000 } : {}}
    >
      <div
        className="grid size-full min-h-0 place-items-center"
        style={
          depth
            ? {
                transform: `rotateX(${tilt.x}deg) rotateY(${tilt.y}deg) scale(0.88)`,
                filter: 'drop-shadow(10px 12px 12px rgb(0 0 0 / 0.35))',
              }
            : {}
        }
      >
        {children}
      </div>
      {depth && (
        <div
          role="slider"
          tabIndex={0}
          aria-label={t('Tilt')}
          aria-valuemin={-MAX.y}
          aria-valuemax={MAX.y}
          aria-valuenow={Math.round(tilt.y)}
          className="absolute inset-0 flex cursor-grab touch-none items-end justify-center rounded-md outline-focus select-none focus-visible:outline-2 active:cursor-grabbing"
          onKeyDown={handleKey}
          onPointerDown={(event) => {
            // Capturing keeps move and release events coming when the pointer leaves the element,
            // so the drag doesn't get stuck.
            event.currentTarget.setPointerCapture(event.pointerId)
            drag.current = { at: { x: event.clientX, y: event.clientY }, tilt }
          }}
          onPointerMove={follow}
          onPointerUp={release}
          onPointerCancel={release}
        >
          <span className="rounded-full bg-content px-2 py-0.5 text-xs text-muted">
            {t('Drag to rotate')}
          </span>
        </div>
      )}
    </div>
  )
}
