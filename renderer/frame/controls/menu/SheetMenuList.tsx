/*
 * Renders menu entries as the rows of a sheet and reports presses by id. Items and their end
 * actions both go through `onChoose`, so the caller can tell them apart only if their ids differ.
 * A submenu row passes its whole entry to `onOpenSubmenu`, and the caller shows the nested items
 * in another list.
 */
import { Button } from '@heroui/react/button'
import { Separator } from '@heroui/react/separator'
import ChevronRight from 'lucide-react/icons/chevron-right'
import {
  type ContextMenuEntry,
  type ContextMenuItem,
  type ContextMenuSubmenu,
  menuItemDescription,
} from './contextMenuEntry.ts'

interface SheetMenuListProps {
  entries: readonly ContextMenuEntry[]
  onChoose: (id: string) => void
  /**
   * Left out for the list of a submenu's items, which by their type can't hold further submenus.
   */
  onOpenSubmenu?: (submenu: ContextMenuSubmenu) => void
}

/** The entries of a menu as full-width rows of a bottom sheet. */
export function SheetMenuList({ entries, onChoose, onOpenSubmenu }: SheetMenuListProps) {
  return (
    <div className="m-sheet-list">
      {entries.map((entry, index) => {
        // Separators have no id, so their index serves as the key.
        if (entry.type === 'separator') return <Separator key={`separator-${index}`} />
        if (entry.type === 'submenu') {
          return (
            <button
              key={entry.id}
              type="button"
              className="m-sheet-action"
              onClick={() => onOpenSubmenu?.(entry)}
            >
              <span className="m-sheet-icon">{entry.icon}</span>
              <span className="m-sheet-label">{entry.label}</span>
              <ChevronRight className="size-4 text-muted" />
            </button>
          )
        }
        return <SheetMenuItem key={entry.id} item={entry} onChoose={onChoose} />
      })}
    </div>
  )
}

function SheetMenuItem({ item, onChoose }: { item: ContextMenuItem; onChoose: (id: string) => void }) {
  const { endAction } = item
  const description = menuItemDescription(item)
  // Shared by both layouts below, so that a row acts the same with or without an end action.
  const row = {
    type: 'button',
    disabled: item.isDisabled,
    onClick: () => onChoose(item.id),
    children: (
      <>
        {item.icon && <span className="m-sheet-icon">{item.icon}</span>}
        <span className="min-w-0 flex-1">
          <span className="m-sheet-label">{item.label}</span>
          {description && <span className="text-xs text-muted">{description}</span>}
        </span>
        {item.trailingContent}
      </>
    ),
  } as const
  // HTML doesn't allow a button inside a button, so a row with an end action becomes a `div` with
  // two sibling buttons. Each has its own disabled state: the end action can still work when the
  // row is disabled.
  if (!endAction) return <button {...row} className="m-sheet-action" data-variant={item.variant} />
  return (
    <div className="m-sheet-action m-sheet-action--split" data-variant={item.variant}>
      <button {...row} className="m-sheet-main" />
      <Button
        isIconOnly
        variant="ghost"
        className="size-11 rounded-full"
        aria-label={endAction.label}
        isDisabled={endAction.isDisabled}
        onPress={() => onChoose(endAction.id)}
      >
        {endAction.icon}
      </Button>
    </div>
  )
}
