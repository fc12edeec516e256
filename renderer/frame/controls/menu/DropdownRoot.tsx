import { Dropdown } from '@heroui/react/dropdown'
import { type ReactNode, useState } from 'react'
import { useClosedByBack } from '../closedByBack.ts'

/** The component library's `Dropdown`, but a phone's Back closes the menu and not the page below it. */
export function DropdownRoot({ children }: { children: ReactNode }) {
  const [isOpen, setOpen] = useState(false)
  useClosedByBack(isOpen, () => setOpen(false))
  return (
    <Dropdown isOpen={isOpen} onOpenChange={setOpen}>
      {children}
    </Dropdown>
  )
}
