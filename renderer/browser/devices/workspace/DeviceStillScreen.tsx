import { type KeyboardEvent, type PointerEvent, useEffect, useEffectEvent, useRef } from 'react'
import type { DeviceActionRequest, DeviceFrame } from '../../../contracts/records/hosts/device.ts'
import { t } from '../../../frame/text/t.ts'
import { normalizedScreenPoint, screenGesture, type ScreenPress } from './stillScreenGesture.ts'

const KEYS: Record<string, 'enter' | 'backspace' | 'home' | undefined> = {
  Enter: 'enter',
  Backspace: 'backspace',
  Home: 'home',
}

type Props = {
  frame: DeviceFrame
  isFramed: boolean
  canInput: boolean
  /** Called when a press starts and ends. The picture isn't updated in between. */
  onPress: (isDown: boolean) => void
  onInput: (action: DeviceActionRequest) => void
}

/** Shows a still picture of the device's screen. Taps and swipes on it are sent to the device. */
export function DeviceStillScreen({ frame, isFramed, canInput, onPress, onInput }: Props) {
  const press = useRef<ScreenPress>(undefined)
  const image = useRef<HTMLImageElement>(null)
  // If the picture is removed during a press, no event reports the end of the press, so report it here.
  const forget = useEffectEvent(() => onPress(false))
  useEffect(() => () => forget(), [])
  const pointOf = (event: PointerEvent) =>
    normalizedScreenPoint(image.current!.getBoundingClientRect(), event)

  const release = (event: PointerEvent) => {
    const start = press.current
    press.current = undefined
    onPress(false)
    if (start && canInput && event.type === 'pointerup') {
      onInput(screenGesture(start, { ...pointOf(event), at: event.timeStamp }))
    }
  }
  const handleKey = (event: KeyboardEvent) => {
    const key = KEYS[event.key]
    if (!key || !canInput) return
    event.preventDefault()
    onInput({ kind: 'key', key })
  }
  return (
    <button
      type="button"
      aria-label={t('Device screen')}
      data-device-screen=""
      disabled={!canInput}
      className="flex size-full min-h-0 touch-none items-center justify-center outline-focus focus-visible:outline-2 enabled:cursor-crosshair"
      onPointerDown={(event) => {
        // Ignore presses outside the picture.
        if (event.target !== image.current) return
        event.currentTarget.setPointerCapture(event.pointerId)
        press.current = { ...pointOf(event), at: event.timeStamp, frameId: frame.id }
        onPress(true)
      }}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={handleKey}
    >
      <img
        ref={image}
        src={`data:${frame.mimeType};base64,${frame.base64}`}
        alt=""
        draggable={false}
        className={`max-h-full max-w-full select-none ${isFramed ? 'rounded-[18px] border border-white/25 bg-black p-1' : ''}`}
      />
    </button>
  )
}
