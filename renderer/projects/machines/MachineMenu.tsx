/*
 * Connects a list of options to a menu surface that adapts to the window. The open state lives
 * here: the surface changes it through `onOpenChange`, the trigger through the callback that it
 * receives, and a selection resets it.
 */
import { type ReactNode, useState } from 'react'
import { OptionChoice, type PickerOption } from '../../frame/controls/optionLists.tsx'
import {
  ResponsiveMenuSurface,
  type ResponsiveMenuSurfaceProps,
} from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'

type Props = Pick<
  ResponsiveMenuSurfaceProps,
  'label' | 'placement' | 'triggerClassName' | 'contentClassName'
> & {
  options: readonly PickerOption[]
  value: string | undefined
  onSelect: (id: string) => void
  /**
   * The `open` callback has an effect only in mobile mode. Otherwise it does nothing, and opening
   * is left to the surface.
   */
  trigger: (open: () => void) => ReactNode
}

/** A menu to select a machine, shown as a list or as a sheet. */
export function MachineMenu({
  options,
  value,
  onSelect,
  trigger,
  contentClassName = 'min-w-48',
  ...surface
}: Props) {
  const [isOpen, setOpen] = useState(false)
  const { mobile } = useResponsiveMenuMode()
  function handleSelect(id: string) {
    // The menu is controlled, so it has to be closed here before the choice is passed on.
    setOpen(false)
    onSelect(id)
  }
  return (
    <ResponsiveMenuSurface
      isPicker
      {...surface}
      isOpen={isOpen}
      onOpenChange={setOpen}
      contentClassName={contentClassName}
      dialogClassName="p-0"
      trigger={trigger(() => mobile && setOpen(true))}
    >
      <OptionChoice
        inSheet={mobile}
        label={surface.label}
        options={options}
        value={value}
        onSelect={handleSelect}
      />
    </ResponsiveMenuSurface>
  )
}
