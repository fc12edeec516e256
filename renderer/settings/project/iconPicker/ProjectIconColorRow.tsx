/*
 * Offers the colours for a project icon: the default, the preset ones and a custom one from a
 * picker. Presets are reported at once by their id, and the default as undefined. The custom
 * swatch keeps its own picker value, reports it as a hex colour after a short delay, and takes
 * over a selection that changes from outside.
 */
import { Popover } from '@heroui/react/popover'
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react'
import { Button as PlainButton, ColorPicker } from 'react-aria-components'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import {
  customIconColorCss,
  normalizeHexColor,
  PROJECT_ICON_COLORS,
  projectIconColorCss,
} from '../../../projects/icons/projectIconColors.ts'
import { ColorPickerPanel } from '../../widgets/ColorPickerPanel.tsx'
import { IconSection } from './IconSection.tsx'

const DEFAULT_CUSTOM_ICON_COLOR = '#5f6cd9'
const CUSTOM_COLOR_COMMIT_DELAY_MS = 200
/**
 * Red stands at both ends, so that the circle closes without a visible seam.
 */
const RAINBOW = `conic-gradient(${['red', 'amber', 'green', 'blue', 'violet', 'red'].map(projectIconColorCss).join()})`
const SWATCH_CLASS =
  'grid size-6 place-items-center rounded-full outline-offset-2 outline-foreground aria-pressed:outline-2 data-focus-visible:outline-2 data-focus-visible:outline-focus'

type Props = { selected: string | undefined; onPick: (color: string | undefined) => void }

export function ProjectIconColorRow({ selected, onPick }: Props) {
  return (
    <IconSection title={t('Colour')} className="flex flex-wrap gap-2 p-1">
      <ColorSwatchButton
        label={t('Default')}
        fill="var(--default)"
        isSelected={!selected}
        onPress={() => onPick(undefined)}
      >
        <span className="size-2 rounded-full bg-muted" />
      </ColorSwatchButton>
      {PROJECT_ICON_COLORS.map(({ id, label, css }) => (
        <ColorSwatchButton
          key={id}
          label={t(label)}
          fill={css}
          isSelected={id === selected}
          onPress={() => onPick(id)}
        />
      ))}
      <CustomColorSwatch selected={selected} onPick={onPick} />
    </IconSection>
  )
}

/**
 * The remaining props, such as the press handler and the children, go to the button. The custom
 * swatch passes no handler, because it serves as the popover's trigger.
 */
function ColorSwatchButton({
  label,
  fill,
  isSelected,
  ...props
}: {
  label: string
  fill: string
  isSelected: boolean
  onPress?: () => void
  children?: ReactNode
}) {
  return (
    <Tooltip content={label}>
      <PlainButton
        {...props}
        aria-label={t('Colour: {label}', { label })}
        aria-pressed={isSelected}
        className={SWATCH_CLASS}
        style={{ background: fill }}
      />
    </Tooltip>
  )
}

function CustomColorSwatch({ selected, onPick }: Props) {
  const custom = customIconColorCss(selected)
  // Starts as a string and becomes a color object once the picker reports a change, which is why
  // the code below checks the type before it asks for the hex text.
  const [value, setValue] = useState<NonNullable<ComponentProps<typeof ColorPicker>['value']>>(
    custom ?? DEFAULT_CUSTOM_ICON_COLOR,
  )
  // Remembers the last selection that was seen. While the user drags, the stored color lags behind
  // the picker; comparing the picker with it directly would reset the drag.
  const [followed, setFollowed] = useState(custom)
  if (custom !== followed) {
    // Set during render, and before anything else, so that the next render finds both equal and
    // doesn't loop.
    setFollowed(custom)
    // Keep the picker's color while it matches the stored text. Only the picker's color includes the hue of a
    // gray.
    if (custom && (typeof value === 'string' || value.toString('hex').toLowerCase() !== custom))
      setValue(custom)
  }
  const timer = useRef<number>(undefined)
  // Drops a waiting commit on unmount, so that onPick isn't called afterwards.
  useEffect(() => () => clearTimeout(timer.current), [])
  return (
    <ColorPicker
      value={value}
      onChange={(color) => {
        // The picker follows at once, but each change restarts the timer. So a drag is reported
        // only after the color has rested for 200 ms, not at every step.
        setValue(color)
        clearTimeout(timer.current)
        timer.current = window.setTimeout(
          () => onPick(normalizeHexColor(color.toString('hex'))),
          CUSTOM_COLOR_COMMIT_DELAY_MS,
        )
      }}
    >
      <Popover>
        <ColorSwatchButton label={t('Custom')} fill={custom ?? RAINBOW} isSelected={custom !== undefined} />
        <Popover.Content placement="bottom end">
          <Popover.Dialog aria-label={t('Custom colour')}>
            <ColorPickerPanel />
          </Popover.Dialog>
        </Popover.Content>
      </Popover>
    </ColorPicker>
  )
}
