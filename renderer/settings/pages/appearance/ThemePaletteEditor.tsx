/*
 * Edits one palette through a grid of color fields and a switch for the sidebar fill. The palette
 * belongs to the caller: a change sends up a whole new palette, and the new value comes back as a
 * prop. The text of a field is what counts, and it may be half typed. The color picker is fed from
 * that text and writes its picks back as hex text.
 */
import { Popover } from '@heroui/react/popover'
import { Pipette } from 'lucide-react'
import { useRef, useState } from 'react'
import { type Color, ColorPicker, parseColor } from 'react-aria-components/ColorPicker'
import type { ThemePalette } from '../../../contracts/settings/customTheme.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { ColorPickerPanel } from '../../widgets/ColorPickerPanel.tsx'
import { isOptionalSlot, isThemeColor, PALETTE_SLOTS, SLOT_LABELS } from './paletteSlots.ts'

/**
 * Clearing an optional slot stores undefined, which lets the color follow from the others. A
 * required slot keeps the empty text instead. Fields show undefined as empty text, so their inputs
 * stay controlled.
 */
export function ThemePaletteEditor({
  palette,
  onChange,
}: {
  palette: ThemePalette
  onChange: (palette: ThemePalette) => void
}) {
  return (
    <>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(8.5rem,1fr))] gap-3 sm:grid-cols-3">
        {PALETTE_SLOTS.map((slot) => (
          <ThemeColorField
            key={slot}
            label={t(SLOT_LABELS[slot])}
            value={palette[slot] ?? ''}
            isOptional={isOptionalSlot(slot)}
            onChange={(color) =>
              onChange({ ...palette, [slot]: color === '' && isOptionalSlot(slot) ? undefined : color })
            }
          />
        ))}
      </div>
      <SwitchLabel
        isSelected={palette.sidebarFill ?? false}
        onChange={(sidebarFill) => onChange({ ...palette, sidebarFill })}
      >
        {t('Fill the sidebar with its colour')}
      </SwitchLabel>
    </>
  )
}

type FieldProps = { label: string; value: string; isOptional: boolean; onChange: (text: string) => void }

function ThemeColorField({ label, value, isOptional, onChange }: FieldProps) {
  const panel = useRef<HTMLDivElement>(null)
  // A gray color has no hue. Keep the picked value, because parsing the text again would make the hue slider
  // jump.
  const [picked, setPicked] = useState<Color>()
  // An invalid value isn't always an error: the field is not marked when it is optional and empty.
  const isValid: boolean = isThemeColor(value)
  // The picked color is used only while it still matches the text. After a pick of #336699, typing
  // #336698 breaks the match and the text is parsed instead. parseColor throws on text that it
  // can't read, so a half-typed value is replaced with a gray.
  const color = picked && hexOf(picked) === value ? picked : parseColor(isValid ? value : '#808080')

  // Keeps the color object for the picker and sends the text to the owner. When the text comes
  // back as the value, the two match and the object stays in use.
  function pick(next: Color) {
    setPicked(next)
    onChange(hexOf(next))
  }
  // Emptying the value disables the button that was just pressed, and a disabled button can't hold
  // the focus. The focus therefore moves to the first text input in the panel, if there is one,
  // which keeps keyboard users inside the popover.
  function resetToDefault() {
    onChange('')
    panel.current?.querySelector<HTMLElement>('input[type=text]')?.focus()
  }
  return (
    <div className="flex min-w-0 items-end gap-1 [&_input]:font-mono">
      <TextField
        label={label}
        className="min-w-0"
        maxLength={7}
        placeholder={isOptional ? t(msg('Default', 'colour that follows from others')) : '#rrggbb'}
        isInvalid={!isValid && !(isOptional && value === '')}
        value={value}
        onChange={(text) => onChange(text.trim())}
      />
      <Popover>
        <IconButton label={t('Pick a colour: {label}', { label })} tooltip={false}>
          {isValid ? (
            <span className="size-5 rounded-sm ring-1 ring-foreground/20" style={{ background: value }} />
          ) : (
            <Pipette />
          )}
        </IconButton>
        <Popover.Content placement="bottom end">
          <Popover.Dialog aria-label={label}>
            <div ref={panel} className="flex flex-col gap-3 p-1">
              <p className="font-medium">{label}</p>
              <ColorPicker value={color} onChange={pick}>
                <ColorPickerPanel />
              </ColorPicker>
              {isOptional && (
                <Button fullWidth variant="secondary" isDisabled={value === ''} onPress={resetToDefault}>
                  {t('Default')}
                </Button>
              )}
            </div>
          </Popover.Dialog>
        </Popover.Content>
      </Popover>
    </div>
  )
}

/**
 * Lower case makes the comparison with the text predictable. A typed #AABBCC doesn't match a pick
 * of the same color, so it is parsed again.
 */
const hexOf = (color: Color) => color.toString('hex').toLowerCase()
