import { reorderVisibleSubset } from '../../../contracts/settings/reorderVisibleSubset.ts'
import type { SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import type { SidebarShortcutId } from '../../../contracts/settings/sidebarShortcuts.ts'

type Stored = Pick<SharedSettings, 'sidebarShortcutOrder' | 'sidebarHiddenShortcuts'>

/**
 * Moves an entry in the list in which the user picks the sidebar's shortcuts. Stored shortcuts that the list
 * doesn't contain now keep their positions. Entries that had no stored position are marked as hidden, because
 * storing one would show them in the sidebar.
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
