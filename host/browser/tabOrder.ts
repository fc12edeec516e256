import { randomUUID } from 'node:crypto'
import {
  BROWSER_TAB_GROUP_COLORS,
  type BrowserState,
  type BrowserTab,
  type BrowserTabGroup,
} from '../../renderer/contracts/records/hosts/browser.ts'

/* Rules for the order of tabs. The tabs of a group are adjacent, and a group disappears with its last tab. */

export type Tabs = Pick<BrowserState, 'tabs' | 'activeTabId'> & { groups: BrowserTabGroup[] }

/** Inserts a tab behind its opener, or else at the end of its group, or else last. */
export function insertTab(state: Tabs, tab: BrowserTab, openerTabId?: string): Tabs {
  const opener = state.tabs.find(({ tabId }) => tabId === openerTabId)
  const groupId = tab.groupId ?? opener?.groupId
  const lastOfGroup = groupId ? state.tabs.findLastIndex((other) => other.groupId === groupId) : -1
  const index = opener ? state.tabs.indexOf(opener) : lastOfGroup
  const tabs = state.tabs.toSpliced(index < 0 ? state.tabs.length : index + 1, 0, {
    ...tab,
    ...(groupId && { groupId }),
  })
  return { ...state, tabs }
}

/** Inserts a tab into the group of a thread's agent, which is created with the first tab. */
export function insertAgentTab(state: Tabs, tab: BrowserTab, thread: { id: string; title: string }): Tabs {
  const known = state.groups.find(({ threadId }) => threadId === thread.id)
  const taken = new Set(state.groups.map(({ color }) => color))
  const group = known ?? {
    id: randomUUID(),
    title: thread.title,
    color: BROWSER_TAB_GROUP_COLORS.find((color) => !taken.has(color)) ?? 'purple',
    collapsed: false,
    threadId: thread.id,
  }
  const groups = known ? state.groups : [...state.groups, group]
  return insertTab({ ...state, groups }, { ...tab, groupId: group.id })
}

/** If the active tab is removed, the one that takes its place becomes active. */
export function removeTab(state: Tabs, tabId: string): Tabs {
  const index = state.tabs.findIndex((tab) => tab.tabId === tabId)
  if (index < 0) return state
  const tabs = state.tabs.toSpliced(index, 1)
  const next = tabs[index] ?? tabs.at(-1)
  const activeTabId = state.activeTabId === tabId ? (next?.tabId ?? null) : state.activeTabId
  return withoutEmptyGroups({ ...state, tabs, activeTabId })
}

/** Moves a tab next to another. It joins the other tab's group, or leaves its own if the other has none. */
export function moveTab(state: Tabs, tabId: string, targetTabId: string, position: 'before' | 'after'): Tabs {
  const moved = state.tabs.find((tab) => tab.tabId === tabId)
  if (!moved || tabId === targetTabId) return state
  const others = state.tabs.filter((tab) => tab !== moved)
  const index = others.findIndex((tab) => tab.tabId === targetTabId)
  const target = others[index]
  if (!target) return state
  const { groupId: _, ...ungrouped } = moved
  const tab = target.groupId ? { ...ungrouped, groupId: target.groupId } : ungrouped
  return withoutEmptyGroups({
    ...state,
    tabs: others.toSpliced(position === 'after' ? index + 1 : index, 0, tab),
  })
}

export function ungroup(state: Tabs, groupId: string): Tabs {
  const tabs = state.tabs.map((tab) => {
    if (tab.groupId !== groupId) return tab
    const { groupId: _, ...ungrouped } = tab
    return ungrouped
  })
  return withoutEmptyGroups({ ...state, tabs })
}

function withoutEmptyGroups(state: Tabs): Tabs {
  const groups = state.groups.filter(({ id }) => state.tabs.some(({ groupId }) => groupId === id))
  return groups.length === state.groups.length ? state : { ...state, groups }
}
