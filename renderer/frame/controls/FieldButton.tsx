/*
 * Shows a label above a field-shaped button that displays the current value, and leaves the
 * choosing to the caller's `onPress`.
 */
import { Label } from '@heroui/react/label'
import { type ReactNode, useId } from 'react'
import { Button } from 'react-aria-components/Button'

export interface FieldButtonProps {
  label: string
  icon?: ReactNode
  endIcon?: ReactNode
  onPress: () => void
  /** The chosen value. */
  children: ReactNode
}

/** A form field whose value is chosen elsewhere, in a menu or a dialog. */
export function FieldButton({ label, icon, endIcon, onPress, children }: FieldButtonProps) {
  // The button's accessible name joins both ids, label first, then value. `aria-labelledby`
  // replaces the name a button takes from its content, so without `valueId` the chosen value would
  // not be part of it.
  const labelId = useId()
  const valueId = useId()
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <Label id={labelId} elementType="span">
        {label}
      </Label>
      <Button
        aria-labelledby={`${labelId} ${valueId}`}
        className="flex h-control w-full items-center gap-2 rounded-md bg-field px-2 text-start text-sm text-foreground ring-focus outline-none data-focus-visible:ring-2 data-hovered:bg-field-hover [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-muted"
        onPress={onPress}
      >
        {icon}
        <span id={valueId} className="flex min-w-0 flex-1">
          {children}
        </span>
        {endIcon}
      </Button>
    </div>
  )
}
