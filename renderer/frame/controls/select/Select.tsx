import { useResponsiveMenuMode } from '../useResponsiveMenuMode.ts'
import { PopoverSelect } from './PopoverSelect.tsx'
import type { SelectProps } from './selectOption.ts'
import { SheetSelect } from './SheetSelect.tsx'

/** A field for choosing one option, from a list beside it or, on phones and tablets, from a sheet. */
export function Select(props: SelectProps) {
  const { mobile } = useResponsiveMenuMode()
  return mobile ? <SheetSelect {...props} /> : <PopoverSelect {...props} />
}
