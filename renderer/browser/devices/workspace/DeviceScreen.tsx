/*
 * Chooses what stands in for the device's screen: a live preview while the live view is active and
 * has a state, the stored still frame while it is inactive, and otherwise a status line. The
 * choice is drawn inside the tilt stage. The live preview reports its stream status and button
 * function into the model's store, while presses on the still picture go to `isPressedRef` and its
 * gestures to `model.input`.
 */
import type { RefObject } from 'react'
import { useStore } from 'zustand'
import { t } from '../../../frame/text/t.ts'
import { DeviceLivePreview } from '../live/DeviceLivePreview.tsx'
import { DeviceTiltStage } from '../live/DeviceTiltStage.tsx'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'
import { DeviceStillScreen } from './DeviceStillScreen.tsx'
import type { LiveView } from './liveView.ts'

type Props = {
  model: DeviceWorkspaceModel
  live: LiveView
  canInput: boolean
  /** Whether the user is pressing on the still picture. */
  isPressedRef: RefObject<boolean>
}

/** Shows the current device's screen, as a live stream or as still pictures. */
export function DeviceScreen(props: Props) {
  const isTilted = useStore(props.model.store, (state) => state.isTilted)
  return (
    <DeviceTiltStage depth={isTilted}>
      <Picture {...props} />
    </DeviceTiltStage>
  )
}

function Picture({ model, live, canInput, isPressedRef }: Props) {
  const state = useStore(model.store)
  // The live preview takes the held angle first, then the fold target, then the reported angle:
  // with the slider held at 90 while the device reports 180, it gets 90. `??` lets a held angle of
  // 0 count.
  const { session, frame, controls, foldTarget, heldAngle } = state
  const isFramed = state.isFramed || state.isTilted
  if (live.isActive && live.state) {
    return (
      <DeviceLivePreview
        state={live.state}
        control={canInput}
        framed={isFramed}
        foldable={session?.device.foldable === true}
        activeDisplay={controls?.activeDisplay}
        hingeAngle={heldAngle ?? foldTarget ?? controls?.hingeAngle}
        dragging={heldAngle !== undefined}
        folding={foldTarget !== undefined}
        onStatusChange={(streamStatus) => model.store.setState({ streamStatus })}
        onLivePressButtonChange={(pressButton) => model.store.setState({ pressButton })}
      />
    )
  }
  // A frame can remain in the store while the live view is active, so without the `isActive` check
  // an old picture would appear while the stream connects.
  if (!live.isActive && frame) {
    return (
      <DeviceStillScreen
        frame={frame}
        isFramed={isFramed}
        canInput={canInput}
        onPress={(isDown) => (isPressedRef.current = isDown)}
        onInput={(action) => void model.input(action)}
      />
    )
  }
  return (
    <p role="status" className="appears-late text-muted">
      {!live.isActive ? t('There is no image yet.') : (live.error ?? t('Connecting to the device…'))}
    </p>
  )
}
