import type { ReactNode } from 'react'

export interface ContextMenuEndAction {
  /**
   * The id of the button at the end of a menu row. When the user presses the button, the menu's `onAction`
   * receives this id instead of the row's own.
   */
  id: string
  label: string
  icon: ReactNode
  isDisabled?: boolean
}

/** Makes a row draggable out of the menu. Drop targets decide by `type` and `data` whether they accept it. */
export interface ContextMenuDragSource {
  id: string
  type: string
  data: Record<string, unknown>
}

export interface ContextMenuItem {
  type?: undefined
  id: string
  label: string
  icon?: ReactNode
  variant?: 'danger' | 'warning'
  description?: ReactNode
  shortcut?: string
  trailingContent?: ReactNode
  endAction?: ContextMenuEndAction
  isDisabled?: boolean
  /** Shown under the label of a disabled row. */
  disabledReason?: string
  dragSource?: ContextMenuDragSource
}

export interface ContextMenuSubmenu {
  type: 'submenu'
  id: string
  label: string
  icon?: ReactNode
  items: readonly ContextMenuItem[]
}

export interface ContextMenuSeparator {
  type: 'separator'
}

export type ContextMenuEntry = ContextMenuItem | ContextMenuSubmenu | ContextMenuSeparator

export interface MenuPosition {
  x: number
  y: number
}

type MenuRow = ContextMenuItem | ContextMenuSubmenu

/** Splits the entries into sections at their separators. Empty sections are dropped. */
export function menuSections(entries: readonly ContextMenuEntry[]): MenuRow[][] {
  const sections: MenuRow[][] = [[]]
  for (const entry of entries) {
    if (entry.type === 'separator') sections.push([])
    else sections.at(-1)!.push(entry)
  }
  return sections.filter((section) => section.length > 0)
}

/** The text below a row's label. */
export const menuItemDescription = ({
  isDisabled,
  disabledReason,
  description,
}: ContextMenuItem): ReactNode => (isDisabled && disabledReason) || description

export function disabledMenuIds(entries: readonly ContextMenuEntry[]): string[] {
  return entries.flatMap((entry) => {
    if (entry.type === 'separator') return []
    if (entry.type === 'submenu') return disabledMenuIds(entry.items)
    return entry.isDisabled ? [entry.id] : []
  })
}
