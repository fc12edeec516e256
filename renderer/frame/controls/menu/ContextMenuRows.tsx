/*
 * Turns menu entries into the rows of a menu and groups them into sections. `menuRow` chooses the
 * kind of row, and a submenu sends its own items through `menuRow` again. Chosen ids leave in two
 * ways: a press on a row is reported by the `Menu` around it, while the button at a row's end
 * calls `onChoose` itself. Drags are watched inside the row and reported through `onDragChange`,
 * so that the owner can hide the menu and close it afterwards.
 */
import { Button } from '@heroui/react/button'
import { Menu } from '@heroui/react/menu'
import { MenuItem } from '@heroui/react/menu-item'
import { MenuSection } from '@heroui/react/menu-section'
import { Separator } from '@heroui/react/separator'
import {
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
} from 'react'
import { Popover, SubmenuTrigger } from 'react-aria-components/Menu'
import {
  type ContextMenuDragSource,
  type ContextMenuEndAction,
  type ContextMenuEntry,
  type ContextMenuItem,
  type ContextMenuSubmenu,
  disabledMenuIds,
  menuItemDescription,
  menuSections,
} from './contextMenuEntry.ts'
import { useAreaDraggable } from '../../../shell/drag/useDragMember.ts'

interface RowHandlers {
  onChoose: (id: string) => void
  /** Not set in a submenu, where dragging neither hides nor closes the menu. */
  onDragChange?: (id: string, isDragging: boolean) => void
}

export function ContextMenuRows({
  entries,
  ...handlers
}: { entries: readonly ContextMenuEntry[] } & RowHandlers) {
  const sections = menuSections(entries)
  const [firstSection] = sections
  if (!firstSection) return null
  if (sections.length === 1) return firstSection.map((row) => menuRow(row, handlers))
  // The id of the first row serves as the section's key, so a section must have at least one row,
  // and these ids must differ. Three sections get two separators, because none comes before the
  // first.
  return sections.map((section, index) => (
    <Fragment key={section[0]!.id}>
      {index > 0 && <Separator />}
      <MenuSection>{section.map((row) => menuRow(row, handlers))}</MenuSection>
    </Fragment>
  ))
}

function menuRow(row: ContextMenuItem | ContextMenuSubmenu, handlers: RowHandlers) {
  if (row.type === 'submenu') return <SubmenuRow key={row.id} submenu={row} {...handlers} />
  return <ItemRow key={row.id} item={row} {...handlers} />
}

/**
 * The submenu is a `Menu` of its own and needs its own `disabledKeys` and `onAction`, since those
 * of the outer menu cover only the outer rows. Its items get just `onChoose`, so their drags go
 * unreported.
 */
function SubmenuRow({ submenu, onChoose }: { submenu: ContextMenuSubmenu } & RowHandlers) {
  return (
    <SubmenuTrigger>
      <MenuItem id={submenu.id} textValue={submenu.label}>
        <RowIcon>{submenu.icon}</RowIcon>
        <span className="menu-row__label">{submenu.label}</span>
        <MenuItem.SubmenuIndicator />
      </MenuItem>
      <Popover className="menu-popover" offset={2} crossOffset={-5}>
        <Menu disabledKeys={disabledMenuIds(submenu.items)} onAction={(key) => onChoose(String(key))}>
          {submenu.items.map((item) => menuRow(item, { onChoose }))}
        </Menu>
      </Popover>
    </SubmenuTrigger>
  )
}

/**
 * The row has no press handler. The `Menu` around it passes the row's `id` to its `onAction`, and
 * `onChoose` is needed here only for the button at the end.
 */
function ItemRow({ item, onChoose, onDragChange }: { item: ContextMenuItem } & RowHandlers) {
  const { endAction } = item
  const description = menuItemDescription(item)
  return (
    <MenuItem
      id={item.id}
      textValue={item.label}
      // A disabled row has no separate name, so that screen readers also read the reason that is shown in it.
      aria-label={item.isDisabled && item.disabledReason ? undefined : item.label}
      variant={item.variant === 'danger' ? 'danger' : 'default'}
      data-variant={item.variant}
      data-draggable={item.dragSource ? '' : undefined}
    >
      {item.dragSource && (
        <RowDrag source={item.dragSource} onChange={(isDragging) => onDragChange?.(item.id, isDragging)} />
      )}
      <RowIcon>{item.icon}</RowIcon>
      <span className="menu-row__text">
        <span className="menu-row__label">{item.label}</span>
        {description && <span className="menu-row__description">{description}</span>}
      </span>
      {item.trailingContent}
      {item.shortcut && (
        <span aria-hidden className="menu-row__shortcut">
          {item.shortcut}
        </span>
      )}
      {endAction && <EndAction action={endAction} onChoose={onChoose} />}
    </MenuItem>
  )
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

/**
 * Stops only the keys that press the button. Others, such as the arrow keys and Escape, still
 * reach the menu while the button has the focus.
 */
function keepPress(event: KeyboardEvent) {
  if (event.key === 'Enter' || event.key === ' ') event.stopPropagation()
}

/**
 * Reports the id of the action and not that of the row. Both arrive through the same `onChoose`,
 * so the owner can tell them apart only if the ids differ.
 */
function EndAction({ action, onChoose }: { action: ContextMenuEndAction; onChoose: (id: string) => void }) {
  return (
    // Stop these events. Otherwise, a press on the button would also select the row.
    <span className="contents" onPointerDown={keep} onPointerUp={keep} onClick={keep} onKeyDown={keepPress}>
      <Button
        isIconOnly
        variant="ghost"
        className="menu-row__end-action"
        aria-label={action.label}
        isDisabled={action.isDisabled}
        onPress={() => onChoose(action.id)}
      >
        {action.icon}
      </Button>
    </span>
  )
}

/**
 * Leaves out the span entirely if there is no icon.
 */
const RowIcon = ({ children }: { children: ReactNode }) =>
  children ? <span className="menu-row__icon">{children}</span> : null

/** Makes the menu row around it draggable. */
function RowDrag({
  source: { id, type, data },
  onChange,
}: {
  source: ContextMenuDragSource
  onChange: (isDragging: boolean) => void
}) {
  const { ref, isDragging } = useAreaDraggable({ id, type, data })
  // `ItemRow` passes a new function at each render. The effect still runs only when `isDragging`
  // changes, plus once on mount with `false`, which the receiver must not take for the end of a
  // drag.
  const report = useEffectEvent(onChange)
  useEffect(() => report(isDragging), [isDragging])
  // The hidden span exists only to find the row's element, so that the whole row becomes draggable
  // and not just the span. If the span is removed or no `menuitem` surrounds it, `ref` receives
  // null.
  return <span ref={(element) => ref(element?.closest('[role="menuitem"]') ?? null)} hidden />
}
