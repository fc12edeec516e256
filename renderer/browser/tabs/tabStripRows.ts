import type { BrowserTab, BrowserTabGroup } from '../../contracts/records/hosts/browser.ts'

export type TabStripRow =
  | { kind: 'group'; group: BrowserTabGroup; count: number }
  | { kind: 'tab'; tab: BrowserTab; group?: BrowserTabGroup }

/**
 * Returns the entries of the tab strip: the tabs, and a label in front of each tab group. The tabs of a
 * collapsed group are left out.
 */
export function tabStripRows(tabs: readonly BrowserTab[], groups: readonly BrowserTabGroup[]): TabStripRow[] {
  const rows: TabStripRow[] = []
  let previous: BrowserTabGroup | undefined
  for (const tab of tabs) {
    const group = tab.groupId === undefined ? undefined : groups.find(({ id }) => id === tab.groupId)
    if (group && group !== previous) {
      const count = tabs.filter(({ groupId }) => groupId === group.id).length
      rows.push({ kind: 'group', group, count })
    }
    if (!group?.collapsed) rows.push({ kind: 'tab', tab, ...(group && { group }) })
    previous = group
  }
  return rows
}
