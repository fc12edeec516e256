/*
 * Wraps MachineMenu in a compact button whose text and icon come from the selected option.
 * Choosing an entry only calls onChange with its id, so the button changes once the parent passes
 * the new value back.
 */
import { ChevronDown } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import type { PickerOption } from '../../frame/controls/optionLists.tsx'
import { t } from '../../frame/text/t.ts'
import { MachineMenu } from '../../projects/machines/MachineMenu.tsx'

type Props = {
  label: string
  value: string
  options: readonly PickerOption[]
  onChange: (id: string) => void
}

/** A menu button that shows the selected option. */
export function ProfileFilterMenu({ label, value, options, onChange }: Props) {
  // An unknown value falls back to the first option, which the menu then also gets as its value.
  // With no options, chosen is undefined: the button reads Choose, and its accessible name is the
  // label alone.
  const chosen = options.find(({ id }) => id === value) ?? options[0]
  return (
    <MachineMenu
      label={label}
      placement="bottom end"
      contentClassName="min-w-52 max-w-80"
      options={options}
      value={chosen?.id}
      onSelect={onChange}
      trigger={(open) => (
        <Button
          size="sm"
          variant="ghost"
          className="max-w-44 min-w-0"
          aria-label={chosen ? `${label}: ${chosen.label}` : label}
          onPress={open}
        >
          {chosen?.icon}
          <span className="truncate">{chosen?.label ?? t('Choose')}</span>
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted" />
        </Button>
      )}
    />
  )
}
