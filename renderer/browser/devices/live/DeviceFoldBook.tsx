import { type RefObject, useEffect, useRef } from 'react'
import type { ScreenOrientation } from '../../../contracts/wire/devicePreview.ts'
import { drawFoldHalf, type FoldSide } from './foldHalf.ts'

/** The angle of each half when the device is closed, in degrees. */
const MAX_TURN = 52
const SIDES: readonly FoldSide[] = ['left', 'right']

type Props = {
  /** Contains the live picture, from which both halves are copied on each frame. */
  sourceContainerRef: RefObject<HTMLElement | null>
  /** The hinge's angle in degrees, from 0 (closed) to 180 (flat). */
  angle: number
  orientation: ScreenOrientation
}

/** Shows the inner display of a foldable device, bent at its hinge. */
export function DeviceFoldBook({ sourceContainerRef, angle, orientation }: Props) {
  const left = useRef<HTMLCanvasElement>(null)
  const right = useRef<HTMLCanvasElement>(null)

  useEffect(() => {
    let frame = 0
    const draw = () => {
      const source = sourceContainerRef.current?.querySelector<HTMLCanvasElement | HTMLImageElement>(
        'canvas, img',
      )
      const isImage = source && 'naturalWidth' in source
      const width = (isImage ? source.naturalWidth : source?.width) ?? 0
      const height = (isImage ? source.naturalHeight : source?.height) ?? 0
      if (source && width > 0 && height > 0) {
        drawFoldHalf(left.current!, source, width, height, orientation, 'left')
        drawFoldHalf(right.current!, source, width, height, orientation, 'right')
      }
      frame = requestAnimationFrame(draw)
    }
    draw()
    return () => cancelAnimationFrame(frame)
  }, [sourceContainerRef, orientation])

  const bend = Math.min(180, Math.max(0, angle))
  const turn = ((180 - bend) / 180) * MAX_TURN
  const shade = Math.sin((bend * Math.PI) / 180)
  return (
    <div
      aria-hidden
      data-fold-angle={Math.round(bend)}
      className="pointer-events-none absolute inset-0 flex"
      // Perspective enlarges the outer edges, so scale down to stay within the screen's area.
      style={{ perspective: 950, scale: 1 - 0.25 * Math.sin((turn * Math.PI) / 180) }}
    >
      {SIDES.map((side) => {
        const isLeft = side === 'left'
        return (
          <div
            key={side}
            className={`relative h-full w-1/2 overflow-hidden ${isLeft ? 'origin-right rounded-l-2xl' : 'origin-left rounded-r-2xl'}`}
            style={{ transform: `rotateY(${isLeft ? turn : -turn}deg)` }}
          >
            <canvas ref={isLeft ? left : right} className="size-full" />
            <div
              className={`absolute inset-y-0 w-7 ${isLeft ? 'right-0' : 'left-0'}`}
              style={{
                background: `linear-gradient(to ${isLeft ? 'right' : 'left'}, transparent, rgb(0 0 0 / ${(isLeft ? 0.34 : 0.4) * shade}))`,
              }}
            />
          </div>
        )
      })}
    </div>
  )
}
