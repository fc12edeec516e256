import * as z from 'zod'
import { create } from 'zustand'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { callHost } from '../../runtime/bridge.ts'
import { quiet } from '../../state/app/quiet.ts'
import { dedupeInFlight } from '../../state/conversation/items/dedupeInFlight.ts'
import { keepInSession } from '../../state/persistence/keepInSession.ts'
import { listTabs } from './listedTabs.ts'
import { isShellStarted } from './shellStartRecords.ts'
import { distinctTitle, neighbourTab, newShellId, ShellTabSchema, tabTitleOf } from './shellTabs.ts'
import { closeShells, startTrackedShell } from './startShell.ts'

/** A terminal that belongs to no project and starts in the user's home folder. */
export type HomeShellTab = { id: string; title: string; createdAt: string }

export type HomeShellTabs = {
  tabs: HomeShellTab[]
  activeTabId: string | null
  /** The home folder. Null until the host has reported it. */
  location: ProjectLocation | null
  /** Called when the panel opens. Creates a tab if there is none. */
  open: () => void
  addTab: () => HomeShellTab
  setActiveTab: (tabId: string) => void
  cycleTab: (direction: 'next' | 'previous') => void
  /** `program` is the path or name of the program that is running in the tab. */
  updateTabTitle: (tabId: string, program: string) => void
  removeTab: (tabId: string) => void
  /** Rejects if the home folder can't be read. The next call tries again. */
  ensureStarted: (tabId: string, initialSize: TerminalSize) => Promise<void>
}

const pendingStarts = new Map<string, Promise<void>>()
let pendingLocation: Promise<ProjectLocation> | undefined

export const useHomeShellTabsStore = create<HomeShellTabs>()(
  quiet((set, get) => {
    const hasTab = (tabId: string) => get().tabs.some(({ id }) => id === tabId)

    async function readLocation(): Promise<ProjectLocation> {
      const { location } = get()
      if (location) return location
      pendingLocation ??= callHost('getHomeScopeLocation').finally(() => (pendingLocation = undefined))
      const read = await pendingLocation
      set({ location: read })
      return read
    }

    async function start(tabId: string, initialSize: TerminalSize): Promise<void> {
      const projectLocation = await readLocation()
      if (!hasTab(tabId)) return
      await startTrackedShell({
        shellId: tabId,
        projectLocation,
        startInHome: true,
        initialSize,
      })
    }

    return {
      tabs: [],
      activeTabId: null,
      location: null,

      open: () => {
        if (get().tabs.length === 0) get().addTab()
      },
      addTab: () => {
        const tab = {
          id: newShellId(),
          title: distinctTitle('~', get().tabs),
          createdAt: new Date().toISOString(),
        }
        set(({ tabs }) => ({ tabs: [...tabs, tab], activeTabId: tab.id }))
        return tab
      },
      setActiveTab: (tabId) => {
        if (hasTab(tabId)) set({ activeTabId: tabId })
      },
      cycleTab: (direction) =>
        set(({ tabs, activeTabId }) => {
          const next = neighbourTab(tabs, activeTabId, direction)
          return next ? { activeTabId: next.id } : {}
        }),
      updateTabTitle: (tabId, program) => {
        const { tabs } = get()
        const [reported, renamed] = [tabTitleOf(program), tabs.find(({ id }) => id === tabId)]
        if (!reported || !renamed) return
        const others = tabs.filter((tab) => tab !== renamed)
        const title = distinctTitle(reported, others, renamed.title)
        if (title !== renamed.title)
          set({ tabs: tabs.map((tab) => (tab === renamed ? { ...tab, title } : tab)) })
      },
      removeTab: (tabId) => {
        if (!hasTab(tabId)) return
        set(({ tabs, activeTabId }) => {
          const rest = tabs.filter(({ id }) => id !== tabId)
          return { tabs: rest, activeTabId: activeTabId === tabId ? (rest.at(-1)?.id ?? null) : activeTabId }
        })
        void closeShells([tabId])
      },
      ensureStarted: (tabId, initialSize) => {
        const isNeeded = hasTab(tabId) && !isShellStarted(tabId)
        if (!isNeeded && !pendingStarts.has(tabId)) return Promise.resolve()
        return dedupeInFlight(pendingStarts, tabId, () => start(tabId, initialSize))
      },
    }
  }),
)

keepInSession(
  useHomeShellTabsStore,
  'quorvane-home-shell-tabs',
  z.object({
    tabs: z.array(ShellTabSchema.pick({ id: true, title: true, createdAt: true })),
    activeTabId: z.string().nullable(),
  }),
)
listTabs(useHomeShellTabsStore)
