import { reorderVisibleSubset } from '../../../contracts/settings/reorderVisibleSubset.ts'
import type { SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import type { SidebarShortcutId } from '../../../contracts/settings/sidebarShortcuts.ts'

type Stored = Pick<SharedSettings, 'sidebarShortcutOrder' | 'sidebarHiddenShortcuts'>

/**
 * Moves an entry of the picker's list. Stored shortcuts that aren't offered now keep their positions. Entries
 * that are missing from the stored order are added to it for the move, and marked as hidden, because they
 * would show otherwise.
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
