import type { Select as KitSelect } from '@heroui/react/select'
import type { ComponentProps, ReactNode } from 'react'

export interface SelectOption {
  id: string
  label: string
  /** A second line in small type. */
  detail?: string
  icon?: ReactNode
  isDisabled?: boolean
}

type KitProps = Omit<
  ComponentProps<typeof KitSelect>,
  'children' | 'value' | 'defaultValue' | 'onChange' | 'onSelectionChange' | 'selectedKey' | 'items'
>

export interface SelectProps extends KitProps {
  label?: string
  options: readonly SelectOption[]
  value: string | null | undefined
  onChange: (id: string) => void
  triggerClassName?: string
  popoverProps?: ComponentProps<typeof KitSelect.Popover>
}

/** Returns undefined if the options no longer contain the value. The field then shows no selection. */
export const findSelected = (options: readonly SelectOption[], value: string | null | undefined) =>
  options.find((option) => option.id === value)
