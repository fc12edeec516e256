import { reorderVisibleSubset } from '../../../contracts/settings/reorderVisibleSubset.ts'
import type { SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import type { SidebarShortcutId } from '../../../contracts/settings/sidebarShortcuts.ts'

type Stored = Pick<SharedSettings, 'sidebarShortcutOrder' | 'sidebarHiddenShortcuts'>

/**
 * Moves an entry of the picker's list. Stored shortcuts that are not offered now keep their places. Those that the order
 * must take in for the move are hidden, since being in the order is what shows a shortcut.
 */
export function moveSidebarShortcut(
  stored: Stored,
  listed: readonly SidebarShortcutId[],
  from: number,
  to: number,
): Stored {
  if (from === to || from < 0 || to < 0 || to >= listed.length) return stored
  const added = listed.filter((id) => !stored.sidebarShortcutOrder.includes(id))
  return {
    sidebarShortcutOrder: reorderVisibleSubset(
      [...new Set([...stored.sidebarShortcutOrder, ...added])],
      listed,
      from,
      to,
    ),
    sidebarHiddenShortcuts: [...new Set([...stored.sidebarHiddenShortcuts, ...added])],
  }
}
