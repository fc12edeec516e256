import { useState } from 'react'
import { Slider, SliderThumb, SliderTrack } from 'react-aria-components/Slider'
import { t } from '../../../frame/text/t.ts'
import { AUTOMATION_LEVEL_NAMES, AUTOMATION_LEVELS, type PrAutomationLevel } from './automationLevel.ts'

type Props = {
  value: PrAutomationLevel
  /** Until this promise has resolved, the thumb stays at the new level. Then it shows `value` again. */
  onChange: (level: PrAutomationLevel) => Promise<boolean>
  isDisabled: boolean
  autoMergeAvailable?: boolean | undefined
  ariaLabel: string
}

export function PrAutomationSlider({
  value,
  onChange,
  isDisabled,
  autoMergeAvailable = true,
  ariaLabel,
}: Props) {
  const levels = AUTOMATION_LEVELS.slice(0, autoMergeAvailable ? 3 : 2)
  const last = levels.length - 1
  const position = Math.min(AUTOMATION_LEVELS.indexOf(value), last)
  /** The position while the user drags the thumb, and until the host has answered. */
  const [moved, setMoved] = useState<number>()
  const shown = moved ?? position

  async function settle(to: number): Promise<void> {
    const level = levels[to]!
    if (level !== value) await onChange(level)
    setMoved(undefined)
  }
  function choose(to: number): void {
    setMoved(to)
    void settle(to)
  }

  return (
    <div className="flex flex-col">
      <Slider
        aria-label={ariaLabel}
        minValue={0}
        maxValue={last}
        step={1}
        value={shown}
        isDisabled={isDisabled}
        className="px-2 data-disabled:opacity-45"
        onChange={setMoved}
        onChangeEnd={(to) => void settle(to)}
      >
        {/* As high as a button, because a thin line is hard to hit. On touch screens, only the thumb reacts:
            otherwise, scrolling over the slider would change it. */}
        <SliderTrack className="relative h-row w-full pointer-coarse:pointer-events-none">
          <div className="absolute inset-x-0 top-1/2 h-1 -translate-y-1/2 rounded-full bg-default" />
          <div
            className="absolute start-0 top-1/2 h-1 -translate-y-1/2 rounded-full bg-accent"
            style={{ width: `${(shown / last) * 100}%` }}
          />
          {levels.map((level, index) => (
            <span
              key={level}
              className={`absolute top-1/2 size-1.5 -translate-1/2 rounded-full ${index <= shown ? 'bg-accent' : 'bg-muted'}`}
              style={{ insetInlineStart: `${(index / last) * 100}%` }}
            />
          ))}
          <SliderThumb className="pointer-events-auto top-1/2 size-4 rounded-full border-2 border-content bg-accent ring-focus data-focus-visible:ring-2 pointer-coarse:before:absolute pointer-coarse:before:-inset-3" />
        </SliderTrack>
      </Slider>
      <div aria-hidden className="flex text-xs text-muted">
        {levels.map((level, index) => (
          // The outer labels share the remaining width, so that the middle one is centred below its step.
          <span key={level} className="first:flex-1 last:flex-1 last:text-end">
            <span
              className={index === shown ? 'font-medium text-foreground' : ''}
              onClick={isDisabled ? undefined : () => choose(index)}
            >
              {t(AUTOMATION_LEVEL_NAMES[level])}
            </span>
          </span>
        ))}
      </div>
    </div>
  )
}
