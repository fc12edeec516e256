/*
 * Renders one input of a visual as a number field and a slider that edit the same value. Both get
 * the same range and `onChange`, so a change in one moves the other once the parent passes the new
 * value back.
 */
import { Input, Label, NumberField } from 'react-aria-components/NumberField'
import { Slider, SliderThumb, SliderTrack } from 'react-aria-components/Slider'
import type { NativeVisualSpec } from './nativeVisualSpec.ts'

/**
 * Number formatting rounds to three decimals by default, which would hide the digits of a small
 * step such as 0.0005.
 */
const ALL_DIGITS = { maximumSignificantDigits: 17 }

type Props = { input: NativeVisualSpec['inputs'][number]; value: number; onChange: (value: number) => void }

/**
 * Relies on `min` being below `max`, as the spec's validation demands, because the filled part of
 * the track divides by their difference: 30 in a range from 20 to 60 fills 25%. The field's width
 * follows the longest of `min`, `max` and `step`, so it doesn't change while the user types.
 */
export function NativeVisualInput({ input: { label, min, max, step }, value, onChange }: Props) {
  const range = { minValue: min, maxValue: max, step, value, onChange }
  return (
    <div>
      <NumberField
        {...range}
        isWheelDisabled
        formatOptions={ALL_DIGITS}
        className="flex items-center justify-between gap-3"
      >
        <Label className="min-w-0 wrap-anywhere">{label}</Label>
        <Input
          className="box-content h-control shrink-0 rounded-md bg-field px-2 text-end tabular-nums ring-focus outline-none focus:ring-1"
          style={{
            width: `${Math.max(6, ...[min, max, step].map((bound) => String(bound).length * 1.4))}ch`,
          }}
        />
      </NumberField>
      <Slider {...range} aria-label={label} className="px-2">
        {/* On a touch screen, only the thumb moves the slider. Otherwise, scrolling past it would change
            the value. */}
        <SliderTrack className="flex h-control cursor-pointer items-center pointer-coarse:pointer-events-none">
          <div className="h-1 w-full rounded-full bg-foreground/10">
            <div
              className="h-full rounded-full bg-(--visual-accent)"
              style={{ width: `${((value - min) / (max - min)) * 100}%` }}
            />
          </div>
          <SliderThumb className="pointer-events-auto top-1/2 size-4 rounded-full border-2 border-(--visual-accent) bg-content ring-focus data-focus-visible:ring-2 pointer-coarse:before:absolute pointer-coarse:before:-inset-3" />
        </SliderTrack>
      </Slider>
    </div>
  )
}
