import { type MouseEvent, useState } from 'react'
import type {
  ContextMenuEntry,
  ContextMenuItem,
  ContextMenuSubmenu,
  MenuPosition,
} from '../../frame/controls/menu/contextMenuEntry.ts'
import { closeAllContextMenus } from '../../frame/controls/menu/openMenus.ts'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { useLongPress } from '../../frame/controls/useLongPress.ts'
import { useLinger } from '../../frame/util/useLinger.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'

/*
 * The menu of a row reads many stores, so it is only mounted while it is open. Each item contains its action.
 */

export type Action = ContextMenuItem & { run: () => unknown; runEndAction?: () => unknown }
export type ActionSubmenu = Omit<ContextMenuSubmenu, 'items'> & { items: readonly Action[] }
export type MenuLine = Action | ActionSubmenu | typeof SEPARATOR | false | undefined

export const SEPARATOR = { type: 'separator' } as const

export type MenuSurface = {
  position: MenuPosition | undefined
  target: HTMLElement | null
  onClose: () => void
}

const SHEET_EXIT_MS = 320

/**
 * Returns the event `handlers` with which a row opens its menu. While the menu is open, also returns the
 * `surface` to pass to `RowMenu`. Render `RowMenu` next to the row, not inside it.
 */
export function useRowMenu() {
  const [opening, setOpening] = useState<{ position: MenuPosition; target: HTMLElement | null }>()
  const isCompact = useCompactLayout()
  const isTouch = useCoarseInput()
  const longPress = useLongPress((position) => setOpening({ position, target: null }))
  const isMounted = useLinger(opening !== undefined, SHEET_EXIT_MS)
  function onContextMenu(event: MouseEvent<HTMLElement>) {
    if (event.defaultPrevented || event.target instanceof HTMLInputElement) return
    event.preventDefault()
    closeAllContextMenus()
    const target = event.currentTarget.querySelector<HTMLElement>('[role=button], button')
    setOpening({ position: { x: event.clientX, y: event.clientY }, target })
  }
  const surface: MenuSurface | undefined = isMounted
    ? { position: opening?.position, target: opening?.target ?? null, onClose: () => setOpening(undefined) }
    : undefined
  return { handlers: isCompact || isTouch ? longPress : { onContextMenu }, surface }
}

type Props = {
  surface: MenuSurface
  label: string
  lines: readonly MenuLine[]
  /**
   * The host that stores the row's thread or project. If this device may only watch the host, the menu leaves
   * out the actions that change something there.
   */
  hostKey?: string | undefined
  onAction?: (() => void) | undefined
}

/** Actions that change nothing on the host, for devices that may only watch. */
const HARMLESS =
  /^(open-(experiment|in-window|as-panel|pr)|git|git-review|github-actions|stop-showing|environments|(split|merge):.*)$/

/**
 * Returns the menu for a device that may only watch the host: the actions that change nothing there, and a
 * line that says why the others are missing.
 */
function keepHarmlessActions(lines: readonly MenuLine[], reason: string): MenuLine[] {
  const harmless = lines.flatMap((line): MenuLine[] => {
    if (!line || line.type === 'separator' || !HARMLESS.test(line.id)) return []
    if (line.type !== 'submenu') return [line]
    return [{ ...line, items: line.items.filter(({ id }) => HARMLESS.test(id)) }]
  })
  return [...harmless, SEPARATOR, { id: 'watching', label: reason, isDisabled: true, run: () => undefined }]
}

export function RowMenu({ surface, label, lines, hostKey, onAction }: Props) {
  const readOnlyReason = useReadOnlyReason(hostKey)
  const entries = (readOnlyReason ? keepHarmlessActions(lines, readOnlyReason) : lines).filter(
    (line) => line !== false && line !== undefined,
  )
  const actions = entries.flatMap((entry) =>
    entry.type === 'separator' ? [] : entry.type === 'submenu' ? entry.items : entry,
  )
  return (
    <ResponsiveContextMenu
      label={label}
      position={surface.position}
      items={entries satisfies ContextMenuEntry[]}
      onClose={surface.onClose}
      onAction={(id) => {
        onAction?.()
        actions.find((action) => action.id === id)?.run()
        actions.find((action) => action.endAction?.id === id)?.runEndAction?.()
      }}
    />
  )
}
