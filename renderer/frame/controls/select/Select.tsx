import { useResponsiveMenuMode } from '../useResponsiveMenuMode.ts'
import { PopoverSelect } from './PopoverSelect.tsx'
import type { SelectProps } from './selectOption.ts'
import { SheetSelect } from './SheetSelect.tsx'

/** A field for choosing one option. The options open in a list beside it, or in a sheet on phones. */
export function Select(props: SelectProps) {
  const { mobile } = useResponsiveMenuMode()
  return mobile ? <SheetSelect {...props} /> : <PopoverSelect {...props} />
}
