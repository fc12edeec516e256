/*
 * Lays out the live screen in a frame with the picture's aspect ratio, and covers it with a status
 * text unless the stream is running. Status, picture size and orientation come from the
 * surrounding stream's store, and effects report the status and the button function to the parent.
 * For a half-folded inner display, the normal view is hidden but stays mounted, because the fold
 * view copies its pixels.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { t } from '../../../frame/text/t.ts'
import type { DeviceStreamStatus } from '../kit/createDeviceStream.ts'
import { type DeviceScreenInput, DeviceScreenView } from '../kit/DeviceScreenView.tsx'
import { useDeviceStream, useDeviceStreamState } from '../kit/DeviceStreamProvider.tsx'
import { DeviceFoldBook } from './DeviceFoldBook.tsx'
import { useAnimatedHingeAngle } from './useAnimatedHingeAngle.ts'

export type DeviceLiveScreenProps = {
  /** Whether touches and keys are sent to the device. */
  control: boolean
  framed: boolean
  foldable: boolean
  activeDisplay: 'inner' | 'outer' | undefined
  hingeAngle: number | undefined
  /** Whether the user is dragging the hinge's slider. */
  dragging: boolean
  /**
   * Passed on as a data attribute only; the bend depends on the angle.
   */
  folding: boolean
  onStatusChange: (status: DeviceStreamStatus) => void
  /**
   * Receives the function while buttons can be pressed, and null once they no longer can.
   */
  onLivePressButtonChange: (press: ((name: string) => void) | null) => void
}

const ignore = () => undefined
const NO_INPUT: DeviceScreenInput = {
  sendTouch: ignore,
  sendMultiTouch: ignore,
  cancelInput: ignore,
  sendScroll: ignore,
  // False tells the caller that the key wasn't used, so the window can handle it.
  sendKey: () => false,
  pasteText: async () => undefined,
}

export function DeviceLiveScreen(props: DeviceLiveScreenProps) {
  const { control, framed, foldable, activeDisplay, hingeAngle, dragging, folding } = props
  const stream = useDeviceStream()
  const status = useDeviceStreamState((state) => state.status)
  const pressButton = useDeviceStreamState((state) => state.pressButton)
  // Before the first picture, a 9:16 shape stands in. The ratio also limits the width by the
  // container's height: a 1080 by 2400 picture gets at most 45% of that height as its width.
  const { width, height } = useDeviceStreamState((state) => state.picture) ?? { width: 9, height: 16 }
  const { orientation } = useDeviceStreamState((state) => state.screen)
  const source = useRef<HTMLDivElement>(null)

  // An effect event calls the latest callback without being a dependency, so a new callback from
  // the parent doesn't trigger another report.
  const reportStatus = useEffectEvent(props.onStatusChange)
  useEffect(() => {
    reportStatus(status)
    // Runs before each new status too, not only on unmount: going from "streaming" to
    // "reconnecting" reports "idle" in between.
    return () => reportStatus('idle')
  }, [status])
  const offerButtons = useEffectEvent(props.onLivePressButtonChange)
  // Buttons need a running stream, so a reconnect withdraws the function and offers it again
  // afterwards.
  const canPress = control && status === 'streaming'
  useEffect(() => {
    if (!canPress) return
    offerButtons(pressButton)
    return () => offerButtons(null)
  }, [canPress, pressButton])

  const angle = useAnimatedHingeAngle(hingeAngle, dragging)
  // Both limits are excluded: at 0 and at 180 degrees there is no bend to draw, so the normal view
  // is shown.
  const isBent =
    foldable &&
    activeDisplay === 'inner' &&
    status === 'streaming' &&
    angle !== undefined &&
    angle > 0 &&
    angle < 180
  return (
    <div className="grid size-full min-h-0 place-items-center" style={{ containerType: 'size' }}>
      <div
        data-frame={framed ? 'framed' : 'flat'}
        data-hinge-angle={hingeAngle}
        data-folding={folding}
        className={`relative transition-[width,aspect-ratio] duration-300 motion-reduce:transition-none ${
          framed ? 'rounded-[18px] border border-white/25 p-1' : 'rounded-lg'
        } ${isBent ? 'border-transparent' : 'overflow-hidden bg-black'}`}
        style={{ aspectRatio: `${width} / ${height}`, width: `min(100%, 100cqh * ${width / height})` }}
      >
        <div ref={source} className={`size-full ${isBent ? 'invisible' : ''}`}>
          <DeviceScreenView
            input={control ? stream.input : NO_INPUT}
            interactive={control}
            ariaLabel={control ? t('Interactive device screen') : t('Device screen')}
            borderRadius={framed ? 14 : 8}
          />
        </div>
        {isBent && <DeviceFoldBook sourceContainerRef={source} angle={angle} orientation={orientation} />}
        {status !== 'streaming' && (
          <p
            role="status"
            // The last picture stays visible behind this text and may be as bright as the text, so darken it.
            className={`absolute inset-0 grid place-items-center bg-black/70 p-4 text-center ${status === 'error' ? 'text-danger' : 'text-white/80'}`}
          >
            {statusText(status)}
          </p>
        )}
      </div>
    </div>
  )
}

function statusText(status: DeviceStreamStatus): string {
  switch (status) {
    case 'error':
      return t("The live view isn't available at the moment.")
    case 'reconnecting':
      return t('Reconnecting to the device…')
    case 'connecting':
      return t('Connecting to the device…')
    // Reached for "idle", since the caller shows no text while streaming.
    default:
      return t('There is no image yet.')
  }
}
