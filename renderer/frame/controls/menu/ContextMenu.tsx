/*
 * Shows a menu at a point in the window instead of at a control. The owner holds the open state: a
 * choice, a finished drag and a press on the backdrop only call `onClose`, and the menu goes away
 * when the owner clears `position`. That unmounts `OpenContextMenu`, so the next opening starts
 * without an old drag state. The rows come from `ContextMenuRows`, which reports choices and drags
 * back to here.
 */
import { Menu } from '@heroui/react/menu'
import { type SyntheticEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useUNSAFE_PortalContext } from 'react-aria/PortalProvider'
import { Popover } from 'react-aria-components/Popover'
import { t } from '../../text/t.ts'
import { type ContextMenuEntry, disabledMenuIds, type MenuPosition } from './contextMenuEntry.ts'
import { ContextMenuRows } from './ContextMenuRows.tsx'
import { handleMenuKeys } from './handleMenuKeys.ts'
import { MENU_BACKDROP_ATTRIBUTE, registerOpenMenu } from './openMenus.ts'

export interface ContextMenuProps {
  /** Where the menu opens, in window coordinates. The menu is open while this is set. */
  position: MenuPosition | undefined
  items: readonly ContextMenuEntry[]
  /** Called with the chosen entry's id, after `onClose`. */
  onAction: (id: string) => void
  onClose: () => void
  /**
   * Passed on to the popover. Returning false for an element keeps the menu open when the user
   * presses there.
   */
  shouldCloseOnInteractOutside?: (element: Element) => boolean
  /**
   * Puts a layer over the whole window, so that a press beside the menu lands on it and not on the
   * page below.
   */
  withBackdrop?: boolean
}

export function ContextMenu({ position, ...props }: ContextMenuProps) {
  return position && <OpenContextMenu position={position} {...props} />
}

function OpenContextMenu({
  position,
  items,
  onAction,
  onClose,
  shouldCloseOnInteractOutside,
  withBackdrop = false,
}: ContextMenuProps & { position: MenuPosition }) {
  // An element without size at `position`, because the popover aligns itself to an element and not
  // to coordinates.
  const anchor = useRef<HTMLDivElement>(null)
  // Some screens are rendered into another browser window, where the menu must open, too.
  const container = useUNSAFE_PortalContext().getContainer?.() ?? document.body
  const [draggedId, setDraggedId] = useState<string>()
  // Always calls the latest `onClose`, so a new function from the owner doesn't make the effect
  // register the menu again.
  const close = useEffectEvent(onClose)
  useEffect(() => registerOpenMenu(() => close(), container.ownerDocument), [container])

  // Closes first. If the action opens another menu through the same state, the reverse order would
  // clear the new position again.
  const choose = (id: string) => {
    onClose()
    onAction(id)
  }
  // A draggable row also reports `false` when it mounts, while `draggedId` is still undefined.
  // Without comparing the ids, that report would close the menu at once. The menu stays mounted
  // during the drag, because the drag starts from one of its rows.
  const handleDragChange = (id: string, isDragging: boolean) => {
    if (isDragging) {
      setDraggedId(id)
    } else if (id === draggedId) {
      setDraggedId(undefined)
      onClose()
    }
  }

  // The menu is hidden during a drag, so that the drop targets below it receive the drop.
  const hiddenWhileDragging = draggedId === undefined ? '' : ' pointer-events-none opacity-0'
  return createPortal(
    // Stops events here, because React would pass them on to the row that renders the menu.
    <div
      className="contents"
      onContextMenu={keepContextMenu}
      onPointerDown={keep}
      onClick={keep}
      onKeyDownCapture={(event) => handleMenuKeys(event, onClose)}
    >
      {withBackdrop && (
        <div
          {...{ [MENU_BACKDROP_ATTRIBUTE]: '' }}
          className={`quorvane-menu-backdrop fixed inset-0 z-(--z-index-overlay)${hiddenWhileDragging}`}
          onPointerDown={(event) => {
            // Suppresses the mouse events that would follow, so the press doesn't move the focus.
            event.preventDefault()
            event.stopPropagation()
            onClose()
          }}
          onContextMenu={(event) => {
            event.preventDefault()
            onClose()
          }}
        />
      )}
      <div ref={anchor} aria-hidden className="fixed size-0" style={{ left: position.x, top: position.y }} />
      <Popover
        isOpen
        isNonModal
        triggerRef={anchor}
        placement="bottom start"
        offset={0}
        className={`menu-popover${hiddenWhileDragging}`}
        onOpenChange={(isOpen) => !isOpen && onClose()}
        shouldCloseOnInteractOutside={shouldCloseOnInteractOutside}
      >
        <Menu
          aria-label={t('Actions')}
          autoFocus="first"
          disabledKeys={disabledMenuIds(items)}
          onAction={(key) => choose(String(key))}
        >
          <ContextMenuRows entries={items} onChoose={choose} onDragChange={handleDragChange} />
        </Menu>
      </Popover>
    </div>,
    container,
  )
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

/**
 * A right-click within the menu opens neither the browser's menu nor another one from the row that
 * renders this menu.
 */
function keepContextMenu(event: SyntheticEvent) {
  event.preventDefault()
  event.stopPropagation()
}
