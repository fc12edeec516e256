/*
 * Sets the hinge angle with pose buttons or a slider, and shows the resulting pose as text, all
 * from one shared value. During a drag the angle is only held in the store, and onFold is called
 * when the thumb is released or a pose is pressed.
 */
import { Slider, SliderThumb, SliderTrack } from 'react-aria-components/Slider'
import { useStore } from 'zustand'
import type { DeviceControlState } from '../../../contracts/records/hosts/device.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { FoldClosedIcon, FoldHalfOpenIcon, FoldOpenIcon } from '../live/foldIcons.tsx'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'

/**
 * Angles are compared exactly, so 89.6 doesn't count as half open, although it's shown as 90°.
 */
const POSES: readonly { angle: number; label: Message; Icon: typeof FoldOpenIcon }[] = [
  { angle: 0, label: msg('Closed', 'pose of a folding phone'), Icon: FoldClosedIcon },
  { angle: 90, label: msg('Half open', 'pose of a folding phone'), Icon: FoldHalfOpenIcon },
  { angle: 180, label: msg('Open', 'pose of a folding phone'), Icon: FoldOpenIcon },
]

/**
 * Names a known pose and rounds any other angle. An angle of 90 on the inner display gives "Half
 * open · Inner display", and 120.4 without a display gives "120°". Absent parts are filtered out
 * together with their separator, so the result is empty if neither is known.
 */
function poseLabel(angle: number | undefined, display: DeviceControlState['activeDisplay']): string {
  const pose = POSES.find((known) => known.angle === angle)
  const parts = [
    pose ? t(pose.label) : angle !== undefined && `${Math.round(angle)}°`,
    display && (display === 'inner' ? t('Inner display') : t('Outer display')),
  ]
  return parts.filter(Boolean).join(' · ')
}

type Props = { model: DeviceWorkspaceModel; canFold: boolean; onFold: (angle: number) => void }

export function DeviceFoldControls({ model, canFold, onFold }: Props) {
  const { controls, foldTarget, heldAngle } = useStore(model.store)
  // The angle being dragged comes first, then the requested one, then the one in controls. The ??
  // operator matters here, because || would skip 0, the closed pose.
  const angle = heldAngle ?? foldTarget ?? controls?.hingeAngle
  const label = poseLabel(angle, controls?.activeDisplay)
  return (
    <div role="group" aria-label={t('Fold the device')} data-pose={label} className="flex items-center gap-1">
      {POSES.map((pose) => (
        <IconButton
          key={pose.angle}
          size="sm"
          label={t(pose.label)}
          tooltip={pose.angle === angle ? label : t(pose.label)}
          tooltipPlacement="top"
          isActive={pose.angle === angle}
          isDisabled={!canFold}
          onPress={() => onFold(pose.angle)}
        >
          <pose.Icon />
        </IconButton>
      ))}
      <Slider
        aria-label={t('Hinge angle')}
        formatOptions={{ style: 'unit', unit: 'degree' }}
        minValue={0}
        maxValue={180}
        step={1}
        value={angle ?? 0}
        isDisabled={!canFold}
        className="min-w-16 flex-1 px-3 data-disabled:opacity-45"
        onChange={(heldAngle) => model.store.setState({ heldAngle })}
        onChangeEnd={(released) => {
          // Let go of the held angle before folding, as it would otherwise keep hiding the
          // requested and the reported angle.
          model.store.setState({ heldAngle: undefined })
          onFold(released)
        }}
      >
        <SliderTrack className="relative h-1 w-full rounded-full bg-default">
          <div
            className="absolute inset-y-0 start-0 rounded-full bg-accent"
            style={{ width: `${((angle ?? 0) / 180) * 100}%` }}
          />
          <SliderThumb className="top-1/2 size-4 rounded-full border-2 border-content bg-accent ring-focus data-focus-visible:ring-2" />
        </SliderTrack>
      </Slider>
      <output aria-live="polite" className="shrink-0 text-xs text-muted tabular-nums">
        {label}
      </output>
    </div>
  )
}
