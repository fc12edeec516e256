import { randomUUID } from 'node:crypto'
import type { BrowserState, BrowserTab } from '../../renderer/contracts/records/hosts/browser.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import type { BrowsingRecords } from './browsingRecords.ts'
import type { Tabs } from './tabOrder.ts'

const TABS = 'browser-tabs'
const SAVE_AFTER_MS = 500

/** The browser tabs that all desktop windows and remote clients of this host share. */
export function createSharedTabs(store: Store, records: BrowsingRecords) {
  let state: Tabs = readHostValue<Tabs>(store, TABS) ?? { tabs: [], activeTabId: null, groups: [] }
  let isExtracted = false
  let isTold = true
  let saving: NodeJS.Timeout | undefined
  let isClosed = false
  const listeners = new Set<(state: BrowserState) => void>()

  const read = (): BrowserState => ({
    ...state,
    extracted: isExtracted,
    bookmarks: records.bookmarks(),
    bookmarkBarVisible: records.isBarVisible(),
  })

  /** Calls the listeners. Pages report changes in bursts, so there is only one call for each burst. */
  function changed() {
    if (!isTold || isClosed) return
    isTold = false
    setImmediate(() => {
      isTold = true
      if (isClosed) return
      const now = read()
      for (const listener of listeners) listener(now)
    })
    saving ??= setTimeout(save, SAVE_AFTER_MS)
  }

  function save() {
    clearTimeout(saving)
    saving = undefined
    const over = { loading: false, canGoBack: false, canGoForward: false, devToolsOpen: undefined }
    const tabs = state.tabs.map((tab) => ({ ...tab, ...over }))
    store.quickTransaction(() => writeHostValue(store, TABS, { ...state, tabs }))
  }

  function change(edit: (state: Tabs) => Tabs) {
    const next = edit(state)
    if (next === state) return
    state = next
    changed()
  }

  const find = (tabId: string) => state.tabs.find((tab) => tab.tabId === tabId)

  return {
    read,
    isClosed: () => isClosed,
    changed,
    change,
    find,
    onChange(listener: (state: BrowserState) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    require(tabId: string): BrowserTab {
      const tab = find(tabId)
      if (!tab) throw new HostError(404, 'unknown_tab', 'This tab is no longer open.')
      return tab
    },
    /** Changes a tab. Properties that are undefined are removed. */
    update(tabId: string, edit: { [Key in keyof BrowserTab]?: BrowserTab[Key] | undefined }) {
      const tab = find(tabId)
      if (!tab || Object.entries(edit).every(([key, value]) => tab[key as keyof BrowserTab] === value)) return
      const next = Object.fromEntries(
        Object.entries({ ...tab, ...edit }).filter(([, value]) => value !== undefined),
      ) as BrowserTab
      change((now) => ({ ...now, tabs: now.tabs.with(now.tabs.indexOf(tab), next) }))
    },
    setExtracted(value: boolean) {
      if (isExtracted === value) return
      isExtracted = value
      changed()
    },
    /**
     * Saves the tabs, and ignores all later changes. The pages close next, which must not remove their tabs
     * from the saved ones.
     */
    close() {
      save()
      isClosed = true
    },
  }
}

export const emptyTab = (url: string): BrowserTab => ({
  tabId: randomUUID(),
  url,
  title: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
})
