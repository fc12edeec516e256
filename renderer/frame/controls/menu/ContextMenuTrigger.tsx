import {
  cloneElement,
  Fragment,
  isValidElement,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useState,
} from 'react'
import { ContextMenu } from './ContextMenu.tsx'
import type { ContextMenuEntry, MenuPosition } from './contextMenuEntry.ts'
import { closeAllContextMenus } from './openMenus.ts'
import { ResponsiveContextMenu } from './ResponsiveContextMenu.tsx'

export interface ContextMenuTriggerProps {
  items: readonly ContextMenuEntry[]
  /** The menu opened at `position`, on `target`. */
  onAction: (id: string, position: MenuPosition, target: HTMLElement | undefined) => void
  /** The title of the sheet that replaces the menu on phones. If omitted, phones show the normal menu. */
  sheetLabel?: string
  children: ReactNode
}

interface Opening {
  position: MenuPosition
  target: HTMLElement | undefined
}

type WithContextMenu = ReactElement<{ onContextMenu?: (event: MouseEvent) => void }>

/** Opens a menu at the pointer when its content is right-clicked. */
export function ContextMenuTrigger({ items, onAction, sheetLabel, children }: ContextMenuTriggerProps) {
  const [opening, setOpening] = useState<Opening>()
  const menu = {
    position: opening?.position,
    items,
    onAction: (id: string) => opening && onAction(id, opening.position, opening.target),
    onClose: () => setOpening(undefined),
  }

  const open = (event: MouseEvent) => {
    // A trigger inside this one, or the content itself, has already handled the event.
    if (event.defaultPrevented) return
    event.preventDefault()
    closeAllContextMenus()
    const { clientX: x, clientY: y, currentTarget } = event
    const target = currentTarget instanceof HTMLElement ? currentTarget : undefined
    setOpening({ position: { x, y }, target })
  }

  return (
    <>
      {isSingleElement(children) ? (
        cloneElement(children, {
          onContextMenu(event) {
            children.props.onContextMenu?.(event)
            open(event)
          },
        })
      ) : (
        <div onContextMenu={open}>{children}</div>
      )}
      {sheetLabel === undefined ? (
        <ContextMenu {...menu} />
      ) : (
        <ResponsiveContextMenu label={sheetLabel} {...menu} />
      )}
    </>
  )
}

const isSingleElement = (children: ReactNode): children is WithContextMenu =>
  isValidElement(children) && children.type !== Fragment
