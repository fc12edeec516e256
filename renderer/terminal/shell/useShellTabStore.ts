import * as z from 'zod'
import { create } from 'zustand'
import { quiet } from '../../state/app/quiet.ts'
import { keepInSession } from '../../state/persistence/keepInSession.ts'
import { listTabs } from './listedTabs.ts'
import { forgetShellStart } from './shellStartRecords.ts'
import {
  distinctTitle,
  neighbourTab,
  newShellId,
  type ShellTab,
  ShellTabSchema,
  tabsOfScope,
  tabTitleOf,
} from './shellTabs.ts'

type Flags = Readonly<Record<string, boolean>>
type FlagsName = 'tabActivity' | 'streamingTabs' | 'runningTabs'

export type ShellTabs = Record<FlagsName, Flags> & {
  isOpen: boolean
  /**
   * Which terminal panel is open: the one for the current thread's project, or the global one, which is the
   * same for all projects.
   */
  source: 'project' | 'global'
  explicitlyOpened: boolean
  activeProjectId: string | null
  activeWorktreePath: string | null
  /** The tabs of all projects. */
  tabs: readonly ShellTab[]
  activeTabId: string | null
  /** Incremented when the selected terminal should take the focus. */
  focusRequestId: number

  openGlobalPanel: () => void
  openPanel: (projectId: string) => void
  openWorktreePanel: (projectId: string, worktreePath: string | null) => void
  /** Closes the panel and resets its folder. `hidePanel` keeps the folder. */
  closePanel: () => void
  hidePanel: () => void
  /** Hides the panel beside threads without a terminal, even if the user has opened it beside another one. */
  followThreads: () => void
  setPanelScope: (projectId: string, worktreePath?: string | null) => void

  addTab: (projectId: string, title: string, worktreePath?: string, runActionId?: string) => ShellTab
  ensureTrackedShellTab: (shellId: string, projectId: string, title: string, worktreePath: string) => ShellTab
  /**
   * Gives a tab the id for a new shell. With the old id, late events of the old shell would be mistaken for
   * events of the new one.
   */
  renewTab: (tabId: string) => string
  removeTab: (tabId: string) => void
  /** Returns the ids of the shells whose tabs were removed. */
  removeTabs: (matches: (tab: ShellTab) => boolean) => string[]
  setActiveTab: (tabId: string) => void
  cycleTab: (direction: 'next' | 'previous') => void
  splitTab: (tabId: string) => string
  closeSplit: (tabId: string) => string | undefined
  markMainShellExited: (tabId: string) => void
  updateTabTitle: (shellId: string, program: string) => void

  markTabActive: (tabId: string) => void
  noteShellOutput: (shellId: string) => void
  markShellRunning: (shellId: string) => void
  markShellExited: (shellId: string) => void
}

const STREAMING_MS = 700
const streamingTimers = new Map<string, ReturnType<typeof setTimeout>>()

/**
 * The state of the terminal panel and its tabs. It doesn't call the host: the caller must start or close the
 * shell of a tab.
 */
export const useShellTabStore = create<ShellTabs>()(
  quiet((set, get) => {
    const open = (scope: Partial<ShellTabs>) =>
      set({ ...scope, isOpen: true, explicitlyOpened: true, focusRequestId: get().focusRequestId + 1 })
    const findTab = (tabId: string) => get().tabs.find(({ id }) => id === tabId)
    const raise = (name: FlagsName, id: string) => {
      if (!get()[name][id]) set({ [name]: { ...get()[name], [id]: true } })
    }
    const lower = (name: FlagsName, id: string) => set({ [name]: without(get()[name], [id]) })

    const besideTab = ({
      id,
      projectId,
      worktreePath,
    }: Pick<ShellTab, 'id' | 'projectId' | 'worktreePath'>) =>
      tabsOfScope(get().tabs, projectId, worktreePath).filter((tab) => tab.id !== id)

    function append(tab: Omit<ShellTab, 'createdAt'>): ShellTab {
      const title = distinctTitle(tab.title, besideTab(tab))
      const added = { ...tab, title, createdAt: new Date().toISOString() }
      set({ tabs: [...get().tabs, added] })
      return added
    }

    function patchTab(tabId: string, patch: Partial<ShellTab>) {
      if (findTab(tabId))
        set({ tabs: get().tabs.map((tab) => (tab.id === tabId ? { ...tab, ...patch } : tab)) })
    }

    function forgetShells(shellIds: string[]) {
      for (const id of shellIds) {
        forgetShellStart(id)
        clearTimeout(streamingTimers.get(id))
        streamingTimers.delete(id)
      }
      set(({ tabActivity, streamingTabs, runningTabs }) => ({
        tabActivity: without(tabActivity, shellIds),
        streamingTabs: without(streamingTabs, shellIds),
        runningTabs: without(runningTabs, shellIds),
      }))
    }

    function removeTabs(
      matches: (tab: ShellTab) => boolean,
      maySucceed = (_tab: ShellTab) => true,
    ): string[] {
      const { tabs, activeTabId } = get()
      const removed = tabs.filter(matches)
      if (removed.length === 0) return []
      const shellIds = [...removed.map(({ id }) => id), ...removed.flatMap(({ splitId }) => splitId ?? [])]
      const rest = tabs.filter((tab) => !removed.includes(tab))
      const losesSelection = removed.some(({ id }) => id === activeTabId)
      forgetShells(shellIds)
      set({ tabs: rest, activeTabId: losesSelection ? (rest.findLast(maySucceed)?.id ?? null) : activeTabId })
      return shellIds
    }

    return {
      isOpen: false,
      source: 'project',
      explicitlyOpened: false,
      activeProjectId: null,
      activeWorktreePath: null,
      tabs: [],
      activeTabId: null,
      focusRequestId: 0,
      tabActivity: {},
      streamingTabs: {},
      runningTabs: {},

      openGlobalPanel: () => open({ source: 'global' }),
      openPanel: (projectId) => get().openWorktreePanel(projectId, null),
      openWorktreePanel: (activeProjectId, activeWorktreePath) =>
        open({ source: 'project', activeProjectId, activeWorktreePath }),
      closePanel: () =>
        set(({ source }) => ({
          isOpen: false,
          explicitlyOpened: false,
          ...(source === 'project' && { activeProjectId: null, activeWorktreePath: null }),
        })),
      hidePanel: () => set({ isOpen: false, explicitlyOpened: false }),
      followThreads: () => set({ explicitlyOpened: false }),
      setPanelScope: (projectId, worktreePath = null) =>
        set(({ source, tabs, activeProjectId, activeWorktreePath }) => {
          if (source === 'global') return {}
          if (activeProjectId === projectId && activeWorktreePath === worktreePath)
            return { explicitlyOpened: false }
          const activeTabId = tabsOfScope(tabs, projectId, worktreePath)[0]?.id ?? null
          return {
            explicitlyOpened: false,
            activeProjectId: projectId,
            activeWorktreePath: worktreePath,
            activeTabId,
          }
        }),

      addTab: (projectId, title, worktreePath, runActionId) =>
        append({
          id: newShellId(),
          projectId,
          title,
          ...(worktreePath && { worktreePath }),
          ...(runActionId && { runActionId }),
        }),
      ensureTrackedShellTab: (id, projectId, title, worktreePath) =>
        findTab(id) ?? append({ id, projectId, title, worktreePath }),
      renewTab: (tabId) => {
        const id = newShellId()
        forgetShells([tabId])
        patchTab(tabId, { id })
        return id
      },
      removeTab: (tabId) => {
        const projectId = findTab(tabId)?.projectId
        removeTabs(
          ({ id }) => id === tabId,
          (tab) => tab.projectId === projectId,
        )
      },
      removeTabs,
      setActiveTab: (activeTabId) =>
        set(({ focusRequestId, tabActivity }) => ({
          activeTabId,
          focusRequestId: focusRequestId + 1,
          tabActivity: without(tabActivity, [activeTabId]),
        })),
      cycleTab: (direction) => {
        const { source, tabs, activeProjectId, activeWorktreePath, activeTabId, setActiveTab } = get()
        const next = neighbourTab(
          tabsOfScope(tabs, activeProjectId, activeWorktreePath),
          activeTabId,
          direction,
        )
        if (source === 'project' && next) setActiveTab(next.id)
      },
      splitTab: (tabId) => {
        const splitId = newShellId()
        patchTab(tabId, { splitId })
        return splitId
      },
      closeSplit: (tabId) => {
        const splitId = findTab(tabId)?.splitId
        if (!splitId) return undefined
        forgetShells([splitId])
        patchTab(tabId, { splitId: undefined })
        return splitId
      },
      markMainShellExited: (tabId) => patchTab(tabId, { mainExited: true }),
      updateTabTitle: (shellId, program) => {
        const reported = tabTitleOf(program)
        const tab = get().tabs.find(({ id, splitId }) => id === shellId || splitId === shellId)
        if (!reported || !tab) return
        const [member, other] =
          tab.id === shellId ? (['title', 'splitTitle'] as const) : (['splitTitle', 'title'] as const)
        const beside = [...besideTab(tab), { title: tab[other] ?? '' }]
        const title = distinctTitle(reported, beside, tab[member])
        if (tab[member] !== title) patchTab(tab.id, { [member]: title })
      },

      markTabActive: (tabId) => {
        if (tabId !== get().activeTabId) raise('tabActivity', tabId)
      },
      noteShellOutput: (shellId) => {
        clearTimeout(streamingTimers.get(shellId))
        const fallSilent = () => {
          streamingTimers.delete(shellId)
          lower('streamingTabs', shellId)
        }
        streamingTimers.set(shellId, setTimeout(fallSilent, STREAMING_MS))
        raise('streamingTabs', shellId)
      },
      markShellRunning: (shellId) => raise('runningTabs', shellId),
      markShellExited: (shellId) => lower('runningTabs', shellId),
    }
  }),
)

// Shells keep running when the page reloads, so keep their tabs as well. The tabs reconnect when they are
// shown, because the host doesn't start a shell that is already running.
keepInSession(
  useShellTabStore,
  'quorvane-shell-tabs',
  z.object({
    isOpen: z.boolean(),
    source: z.enum(['project', 'global']),
    explicitlyOpened: z.boolean(),
    activeProjectId: z.string().nullable(),
    activeWorktreePath: z.string().nullable(),
    tabs: z.array(ShellTabSchema),
    activeTabId: z.string().nullable(),
    runningTabs: z.record(z.string(), z.boolean()),
  }),
)
listTabs(useShellTabStore)

function without(flags: Flags, ids: readonly string[]): Flags {
  if (!ids.some((id) => id in flags)) return flags
  return Object.fromEntries(Object.entries(flags).filter(([id]) => !ids.includes(id)))
}
