/*
 * Shows one set of menu entries as a menu at the pointer or, when `useResponsiveMenuMode` reports
 * mobile, as a bottom sheet. The caller owns the open state through `position`: the sheet is open
 * while it is defined, and `onClose` asks the caller to clear it. A submenu opens in a second
 * sheet, whose state lives here.
 */
import { useState } from 'react'
import { ResponsiveMenuSurface } from '../ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../useResponsiveMenuMode.ts'
import { ContextMenu, type ContextMenuProps } from './ContextMenu.tsx'
import type { ContextMenuSubmenu } from './contextMenuEntry.ts'
import { SheetMenuList } from './SheetMenuList.tsx'

export interface ResponsiveContextMenuProps extends ContextMenuProps {
  /** The sheet's title. */
  label: string
}

/** A menu at the pointer, or an action sheet on phones and tablets. */
export function ResponsiveContextMenu({ label, ...props }: ResponsiveContextMenuProps) {
  const { mobile } = useResponsiveMenuMode()
  return mobile ? <ContextMenuSheet label={label} {...props} /> : <ContextMenu {...props} />
}

function ContextMenuSheet({ position, label, items, onAction, onClose }: ResponsiveContextMenuProps) {
  // Kept apart from the open flag, so that the second sheet still has its title and rows after
  // `isSubmenuOpen` turns false.
  const [submenu, setSubmenu] = useState<ContextMenuSubmenu>()
  const [isSubmenuOpen, setSubmenuOpen] = useState(false)

  const choose = (id: string) => {
    // Closes both sheets before the action runs, because a choice can come from either one.
    setSubmenuOpen(false)
    onClose()
    onAction(id)
  }
  return (
    <>
      <ResponsiveMenuSurface
        isOpen={position !== undefined}
        onOpenChange={(isOpen) => !isOpen && onClose()}
        label={label}
        trigger={null}
      >
        <SheetMenuList
          entries={items}
          onChoose={choose}
          onOpenSubmenu={(chosen) => {
            setSubmenu(chosen)
            setSubmenuOpen(true)
          }}
        />
      </ResponsiveMenuSurface>
      <ResponsiveMenuSurface
        isOpen={isSubmenuOpen}
        onOpenChange={setSubmenuOpen}
        label={submenu?.label ?? label}
        trigger={null}
      >
        <SheetMenuList entries={submenu?.items ?? []} onChoose={choose} />
      </ResponsiveMenuSurface>
    </>
  )
}
