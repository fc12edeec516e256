/*
 * Listens for `contextmenu` on the whole document and shows a menu for the text, field or link
 * under the pointer. The handler reads the targets and builds the entries at once, then keeps both
 * in state. Rendering only adds labels, and a chosen action works on that stored snapshot, because
 * the focus and the selection may be gone by then. Errors from an action end in `showFailure`.
 */
import { useEffect, useState } from 'react'
import { ContextMenu } from '../controls/menu/ContextMenu.tsx'
import type { ContextMenuEntry } from '../controls/menu/contextMenuEntry.ts'
import { closeAllContextMenus } from '../controls/menu/openMenus.ts'
import { msg, t, type Message } from '../text/t.ts'
import { showFailure } from '../toast/showFailure.ts'
import { runTextMenuAction } from './runTextMenuAction.ts'
import { textMenuEntries, type TextMenuActionId, type TextMenuEntry } from './textMenuEntries.ts'
import { elementOf, readTextMenuTargets, type TextMenuTargets } from './textMenuTargets.ts'

interface TextMenuState extends TextMenuTargets {
  x: number
  y: number
  entries: TextMenuEntry[]
}

/**
 * Uses `msg` because this table is built once, when the module loads. `labelEntry` calls `t` at
 * each rendering, so the labels follow the active language.
 */
const LABELS: Record<TextMenuActionId, Message> = {
  cut: msg('Cut'),
  copy: msg('Copy'),
  paste: msg('Paste'),
  'select-all': msg('Select all'),
  'open-in-app-browser': msg('Open in the built-in browser'),
  'open-in-system-browser': msg('Open in the default browser'),
  'copy-link': msg('Copy link'),
  'add-to-chat': msg('Add to chat'),
  'add-to-side-chat': msg('Add to side chat'),
}

/** The context menu for text, fields and links, wherever a screen has no other context menu. */
export function NativeTextMenu() {
  const [menu, setMenu] = useState<TextMenuState>()
  useEffect(() => {
    function handleContextMenu(event: MouseEvent) {
      const target = elementOf(event.target)
      if (!target || isTouchOnly()) return
      // A right-click on an open menu neither opens another one nor shows the browser's menu.
      if (target.closest('[role="menu"], [role="menuitem"]')) return event.preventDefault()
      // The listener sits on the document, so handlers on inner elements usually run first. If one
      // of them has prevented the default, the event is already taken.
      const targets = event.defaultPrevented ? undefined : readTextMenuTargets(target)
      const entries = targets ? textMenuEntries(targets) : []
      // Returns before `preventDefault`, so the browser's own menu can still appear.
      if (!targets || entries.length === 0) return
      event.preventDefault()
      // Comes before `setMenu`, so that the new menu isn't among those that are closed.
      closeAllContextMenus()
      setMenu({ ...targets, entries, x: event.clientX, y: event.clientY })
    }
    document.addEventListener('contextmenu', handleContextMenu)
    return () => document.removeEventListener('contextmenu', handleContextMenu)
  }, [])

  if (!menu) return null
  // `menu` is the value from this rendering, so the targets are still there after `onClose` has
  // cleared the state.
  const handleAction = (id: string) => {
    // Wait until the menu has closed, because the text field gets the focus back only then.
    setTimeout(() => {
      runTextMenuAction(id as TextMenuActionId, menu).catch((error: unknown) => {
        showFailure(error)
      })
    })
  }
  return (
    <ContextMenu
      position={menu}
      items={menu.entries.map(labelEntry)}
      onAction={handleAction}
      onClose={() => setMenu(undefined)}
    />
  )
}

function labelEntry(entry: TextMenuEntry): ContextMenuEntry {
  if (entry === 'separator') return { type: 'separator' }
  const { id, enabled, shortcut } = entry
  return {
    id,
    label: t(LABELS[id]),
    isDisabled: !enabled,
    shortcut: shortcut && `${modifierName()}+${shortcut}`,
  }
}

/**
 * The platform on the root element decides, for example `darwin` for Cmd and `linux` for Ctrl. The
 * browser is asked only if that is absent or `unknown`.
 */
function modifierName(): string {
  const { platform = 'unknown' } = document.documentElement.dataset
  const isApple = platform === 'unknown' ? /mac|iphone|ipad/i.test(navigator.platform) : platform === 'darwin'
  return isApple ? 'Cmd' : 'Ctrl'
}

/** On devices with only a touch screen, the system shows its own menu for text. */
const isTouchOnly = () => matchMedia('(pointer: coarse)').matches && !matchMedia('(pointer: fine)').matches
