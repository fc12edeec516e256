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

/** Options may change under a value that was chosen earlier: then the field shows no choice. */
export const findSelected = (options: readonly SelectOption[], value: string | null | undefined) =>
  options.find((option) => option.id === value)
