import { type ClipboardEvent, type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import type { DeviceStream, Point } from './createDeviceStream.ts'
import { useDeviceStream, useDeviceStreamState } from './DeviceStreamProvider.tsx'

/** The functions that handle touches and keys on the device's screen. Folding is optional. */
export type DeviceScreenInput = Omit<DeviceStream['input'], 'fold'> & Partial<DeviceStream['input']>

type Props = {
  input: DeviceScreenInput
  interactive: boolean
  ariaLabel: string
  /** In pixels. */
  borderRadius: number
}

const LINE_PX = 16

/** Shows the device's live screen. While it has the focus, it sends the user's keys to the device. */
export function DeviceScreenView({ input, interactive, ariaLabel, borderRadius }: Props) {
  const stream = useDeviceStream()
  const screen = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const fingers = useRef(new Map<number, Point>())
  const turn = useDeviceStreamState(({ picture }) => picture?.turn ?? 0)

  useEffect(() => {
    stream.drawOn(canvas.current)
    return () => stream.drawOn(null)
  }, [stream])

  // React's own wheel listener is passive, so it couldn't prevent the panel from scrolling.
  useEffect(() => {
    const element = screen.current!
    const scroll = (event: WheelEvent) => {
      event.preventDefault()
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_PX : 1
      input.sendScroll(pointOn(element, event), event.deltaX * unit, event.deltaY * unit)
    }
    if (interactive) element.addEventListener('wheel', scroll, { passive: false })
    return () => element.removeEventListener('wheel', scroll)
  }, [input, interactive])

  const tell = () => {
    const points = [...fingers.current.values()]
    if (points.length > 1) input.sendMultiTouch(points)
    else input.sendTouch(points[0])
  }
  const press = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.currentTarget.setPointerCapture(event.pointerId)
    fingers.current.set(event.pointerId, pointOn(event.currentTarget, event))
    tell()
  }
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!fingers.current.has(event.pointerId)) return
    fingers.current.set(event.pointerId, pointOn(event.currentTarget, event))
    tell()
  }
  const lift = ({ pointerId }: PointerEvent) => {
    if (fingers.current.delete(pointerId)) tell()
  }
  const cancel = () => {
    if (fingers.current.size === 0) return
    fingers.current.clear()
    input.cancelInput()
  }
  const type = (event: KeyboardEvent) => {
    // Don't send key combinations with Ctrl or Cmd to the device, because they are shortcuts of this window.
    if (event.ctrlKey || event.metaKey || isComposing(event)) return
    if (input.sendKey(event)) event.preventDefault()
  }
  const paste = (event: ClipboardEvent) => {
    event.preventDefault()
    void input.pasteText(event.clipboardData.getData('text/plain'))
  }

  const isOnItsSide = Math.abs(turn) === 90
  return (
    <div
      ref={screen}
      role={interactive ? 'application' : 'img'}
      tabIndex={interactive ? 0 : undefined}
      aria-label={ariaLabel}
      className="relative size-full touch-none overflow-hidden outline-offset-2 outline-focus select-none focus-visible:outline-2"
      style={{ borderRadius, containerType: 'size' }}
      {...(interactive && {
        onPointerDown: press,
        onPointerMove: move,
        onPointerUp: lift,
        onPointerCancel: cancel,
        onBlur: cancel,
        onKeyDown: type,
        onKeyUp: type,
        onPaste: paste,
      })}
    >
      <canvas
        ref={canvas}
        className="absolute top-1/2 left-1/2 max-w-none"
        style={{
          width: isOnItsSide ? '100cqh' : '100cqw',
          height: isOnItsSide ? '100cqw' : '100cqh',
          transform: `translate(-50%, -50%) rotate(${turn}deg)`,
        }}
      />
    </div>
  )
}

const share = (value: number) => Math.min(1, Math.max(0, value))

function pointOn(element: Element, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: share((clientX - left) / width), y: share((clientY - top) / height) }
}
