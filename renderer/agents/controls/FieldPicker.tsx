/*
 * Lets the user pick one option from a short list, in a popover or a mobile sheet. The parent owns
 * the value: a choice closes the menu and is reported through onChange, and the button shows the
 * new label once the parent passes it back.
 */
import type { ReactNode } from 'react'
import type { ButtonProps } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { OptionChoice, type PickerOption } from '../../frame/controls/optionLists.tsx'
import { type CollapsibleLabelProps, PickerTrigger } from './PickerTrigger.tsx'
import { usePickerOpenState } from './usePickerOpenState.ts'

export type FieldPickerProps = CollapsibleLabelProps & {
  value: string | undefined
  /** A string is short for an option with that id and label. */
  options: readonly (PickerOption | string)[]
  onChange: (id: string) => void
  icon?: ReactNode
  /** Shown if there is no value. Always used as the control's accessible name. */
  placeholder?: string
  isDisabled?: boolean
  className?: string
  buttonVariant?: ButtonProps['variant']
  iconOnly?: boolean
  tooltip?: string
  onOpenChange?: (isOpen: boolean) => void
}

/** Selects one of a few plain options. */
export function FieldPicker(props: FieldPickerProps) {
  const { value, placeholder = t('Select'), buttonVariant = 'secondary' } = props
  const { mobile } = useResponsiveMenuMode()
  // Takes the whole props, so the parent's isDisabled and onOpenChange reach the open state too.
  const { isOpen, setOpen } = usePickerOpenState(props)
  // Brings both forms to one shape, so that "low" becomes an option with the id and label "low"
  // and the code below handles only objects.
  const options = props.options.map((option) =>
    typeof option === 'string' ? { id: option, label: option } : option,
  )

  // Choosing the current option again also calls onChange, so the parent must tolerate an
  // unchanged id.
  function handleSelect(id: string): void {
    setOpen(false)
    props.onChange(id)
  }

  // The button shows the option's label, or the raw value if no option matches, so a stored value
  // that is no longer offered stays visible. The placeholder appears only without a value. An
  // empty option list disables the button, as there would be nothing to choose.
  return (
    <ResponsiveMenuSurface
      isPicker
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={placeholder}
      contentClassName="max-w-80 min-w-44"
      dialogClassName="flex flex-col p-0"
      trigger={
        <PickerTrigger
          appearance="composer"
          variant={buttonVariant}
          label={placeholder}
          text={options.find(({ id }) => id === value)?.label ?? (value || placeholder)}
          icon={props.icon}
          iconOnly={props.iconOnly}
          tooltip={props.tooltip}
          className={props.className}
          collapse={props}
          isDisabled={props.isDisabled === true || options.length === 0}
          onOpen={() => setOpen(true)}
        />
      }
    >
      <OptionChoice
        inSheet={mobile}
        label={t('Options')}
        options={options}
        value={value}
        onSelect={handleSelect}
      />
    </ResponsiveMenuSurface>
  )
}
