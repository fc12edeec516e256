import * as z from 'zod'
import { create } from 'zustand'
import { readStoredJson, writeStoredJson } from '../contracts/settings/storedValues.ts'

const STORAGE_KEY = 'quorvane-sidebar-ui-v1'
const MORE_ROWS = 20

const flags = z.record(z.string(), z.boolean()).catch({})
const KeptSchema = z.object({
  collapsedProjects: flags,
  /**
   * Whether groups in the lists are collapsed. Keyed by `worktreeKey`, and by the keys of thread groups and
   * of the sections for done threads.
   */
  collapsedWorktrees: flags,
  /** The projects whose threads are shown in the list that mixes all projects, or null for all of them. */
  flatListProjectFilter: z.array(z.string()).nullable().catch(null),
  isFooterCompact: z.boolean().catch(false),
  /** The ids of the CI workflows that the user has pinned, keyed by project. */
  pinnedGitHubWorkflows: z.record(z.string(), z.array(z.int())).catch({}),
})
type Kept = z.infer<typeof KeptSchema>

type SidebarUiState = Kept & {
  threadListLimits: Readonly<Record<string, number>>
  /** The row that is being renamed: a thread's id, or a thread group's key. */
  editingThreadId: string | null
  flatListShowDone: boolean
  setProjectCollapsed: (projectId: string, isCollapsed: boolean) => void
  setWorktreeCollapsed: (key: string, isCollapsed: boolean) => void
  setEditingThreadId: (id: string | null) => void
  showMore: (key: string, defaultLimit: number) => void
  setFlatListProjectFilter: (projectIds: string[] | null) => void
  setFlatListShowDone: (showDone: boolean) => void
  toggleFooterCompact: () => void
  togglePinnedGitHubWorkflow: (projectId: string, workflowId: number) => void
}

/**
 * How the sidebar is collapsed and filtered. The state is kept while the sidebar isn't shown, and the members
 * in `KeptSchema` are also kept when the page reloads.
 */
export const useSidebarUiStore = create<SidebarUiState>()((set, get) => {
  function keep(change: Partial<Kept>) {
    set(change)
    writeStoredJson(STORAGE_KEY, KeptSchema.parse(get()))
  }
  const setFlag = (table: 'collapsedProjects' | 'collapsedWorktrees') => (key: string, isSet: boolean) => {
    if ((get()[table][key] ?? false) !== isSet) keep({ [table]: { ...get()[table], [key]: isSet } })
  }
  return {
    ...KeptSchema.parse(Object.assign({}, readStoredJson(STORAGE_KEY))),
    threadListLimits: {},
    editingThreadId: null,
    flatListShowDone: false,
    setProjectCollapsed: setFlag('collapsedProjects'),
    setWorktreeCollapsed: setFlag('collapsedWorktrees'),
    setEditingThreadId: (editingThreadId) => set({ editingThreadId }),
    showMore: (key, defaultLimit) =>
      set(({ threadListLimits: limits }) => ({
        threadListLimits: { ...limits, [key]: (limits[key] ?? defaultLimit) + MORE_ROWS },
      })),
    setFlatListProjectFilter: (flatListProjectFilter) => keep({ flatListProjectFilter }),
    setFlatListShowDone: (flatListShowDone) => set({ flatListShowDone }),
    toggleFooterCompact: () => keep({ isFooterCompact: !get().isFooterCompact }),
    togglePinnedGitHubWorkflow(projectId, workflowId) {
      const all = get().pinnedGitHubWorkflows
      const pinned = all[projectId] ?? []
      const next = pinned.includes(workflowId)
        ? pinned.filter((id) => id !== workflowId)
        : [...pinned, workflowId]
      keep({ pinnedGitHubWorkflows: { ...all, [projectId]: next } })
    },
  }
})
