import { type ElementType, type ReactNode, useState } from 'react'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useLongPress } from '../useLongPress.ts'
import type { ContextMenuEntry, MenuPosition } from './contextMenuEntry.ts'
import { ContextMenuTrigger } from './ContextMenuTrigger.tsx'
import { ResponsiveContextMenu } from './ResponsiveContextMenu.tsx'

export interface ResponsiveContextMenuTriggerProps {
  items: readonly ContextMenuEntry[]
  /** `position` and `target` are missing on phones, where the menu opens as a sheet. */
  onAction: (id: string, position?: MenuPosition, target?: HTMLElement) => void
  label: string
  /** The kind of element that wraps the content on phones. */
  as?: ElementType
  children: ReactNode
}

/** A right click opens the menu at the pointer; on phones a long press opens it as a sheet. */
export function ResponsiveContextMenuTrigger(props: ResponsiveContextMenuTriggerProps) {
  if (useCompactLayout()) return <LongPressTrigger {...props} />
  const { items, onAction, children } = props
  return (
    <ContextMenuTrigger items={items} onAction={onAction}>
      {children}
    </ContextMenuTrigger>
  )
}

function LongPressTrigger({
  items,
  onAction,
  label,
  as: Wrapper = 'div',
  children,
}: ResponsiveContextMenuTriggerProps) {
  const [isOpen, setOpen] = useState(false)
  const longPress = useLongPress(() => setOpen(true))
  return (
    <>
      <Wrapper className="contents" {...longPress}>
        {children}
      </Wrapper>
      <ResponsiveContextMenu
        position={isOpen ? { x: 0, y: 0 } : undefined}
        label={label}
        items={items}
        onAction={(id) => onAction(id)}
        onClose={() => setOpen(false)}
      />
    </>
  )
}
