import { create } from 'zustand'
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { quiet } from '../app/quiet.ts'
import { dropKeys, setKey } from '../app/recordKeys.ts'

/**
 * Paths are relative to the root, whose own path is "". A folder without an entry is collapsed and not
 * loading.
 */
type ProjectTreeState = {
  /** Incremented with every new root. Listings requested for an earlier root are outdated. */
  generation: number
  rootKey: string
  expandedPaths: Record<string, boolean>
  loadingPaths: Record<string, boolean>
  directoryEntries: Record<string, ProjectTreeEntry[]>
  /** The folder that something is being dragged over. */
  dropTargetPath: string | null
  /**
   * The tree scrolls to this path once it is listed, unless the user does something else in the tree first.
   */
  wantedPath: string | null
  committedSearchQuery: string
}

type ProjectTreeActions = {
  resetForRoot: (rootKey: string) => void
  setExpanded: (path: string, isExpanded: boolean) => void
  toggleExpanded: (path: string) => void
  expandMany: (paths: readonly string[]) => void
  setLoading: (path: string, isLoading: boolean) => void
  clearLoadingFor: (paths: readonly string[]) => void
  setDirectoryEntries: (listings: Record<string, ProjectTreeEntry[]>) => void
  clearDirectoryEntries: () => void
  collapseAll: () => void
  setDropTargetPath: (path: string | null) => void
  setWantedPath: (path: string | null) => void
  /**
   * Drops `wantedPath` if no folder lists it. Call when all folders have been read: if the path appears much
   * later, the tree must not scroll away from what the user is looking at.
   */
  forgetUnlistedPath: () => void
  setCommittedSearchQuery: (query: string) => void
}

const onlyRoot = { '': true }

function emptyTree(rootKey: string, generation: number): ProjectTreeState {
  return {
    generation,
    rootKey,
    expandedPaths: onlyRoot,
    loadingPaths: {},
    directoryEntries: {},
    dropTargetPath: null,
    wantedPath: null,
    committedSearchQuery: '',
  }
}

/** The file tree of one root at a time, kept while the panel is closed. */
export const useProjectTreeStore = create<ProjectTreeState & ProjectTreeActions>()(
  quiet((set) => ({
    ...emptyTree('', 0),

    resetForRoot: (rootKey) =>
      set((state) => (state.rootKey === rootKey ? {} : emptyTree(rootKey, state.generation + 1))),
    setExpanded: (path, isExpanded) =>
      set((state) => ({ expandedPaths: setKey(state.expandedPaths, path, isExpanded), wantedPath: null })),
    toggleExpanded: (path) =>
      set((state) => ({ expandedPaths: setKey(state.expandedPaths, path, !state.expandedPaths[path]) })),
    expandMany: (paths) =>
      set(({ expandedPaths }) =>
        paths.every((path) => expandedPaths[path])
          ? {}
          : { expandedPaths: { ...expandedPaths, ...Object.fromEntries(paths.map((path) => [path, true])) } },
      ),
    setLoading: (path, isLoading) =>
      set((state) => ({ loadingPaths: setKey(state.loadingPaths, path, isLoading) })),
    clearLoadingFor: (paths) => set((state) => ({ loadingPaths: dropKeys(state.loadingPaths, paths) })),
    setDirectoryEntries: (listings) =>
      set((state) => ({ directoryEntries: { ...state.directoryEntries, ...listings } })),
    clearDirectoryEntries: () => set({ directoryEntries: {} }),
    collapseAll: () => set({ expandedPaths: onlyRoot, wantedPath: null }),
    setDropTargetPath: (dropTargetPath) => set({ dropTargetPath }),
    setWantedPath: (wantedPath) => set({ wantedPath }),
    forgetUnlistedPath: () =>
      set(({ wantedPath, directoryEntries }) => {
        const isListed = Object.values(directoryEntries).some((entries) =>
          entries.some(({ path }) => path === wantedPath),
        )
        return wantedPath === null || isListed ? {} : { wantedPath: null }
      }),
    setCommittedSearchQuery: (committedSearchQuery) => set({ committedSearchQuery }),
  })),
)

export function projectTreeRootKey(projectId: string, worktreePath = ''): string {
  return `${projectId}:${worktreePath}`
}

export const useProjectTreePathExpanded = (path: string): boolean =>
  useProjectTreeStore((state) => state.expandedPaths[path] === true)

export const useIsProjectTreeDropTarget = (path: string): boolean =>
  useProjectTreeStore((state) => state.dropTargetPath === path)
