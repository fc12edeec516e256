/*
 * Collects the sort mode, collapsed groups, row limits, open panes and running background threads
 * from their stores, and has the sidebar rows of one list built from them. The rows are memoized,
 * so they are only rebuilt when one of these inputs changes.
 */
import { useMemo } from 'react'
import { useCandidateIndexes } from '../../state/app/useExperimentsStore.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useThreadPanes } from '../../state/selectors/panes.ts'
import { useLiveThreadIds } from '../../state/selectors/subAgents.ts'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { buildSidebarThreadEntries, FLAT_LIST_ID, type SidebarListEntry } from './listEntries.ts'

/**
 * Matches by prefix, so that the key `flat-list:done` also gets 20, like `flat-list` itself. A
 * project's list starts with 10.
 */
export const defaultLimitOf = (listId: string) => (listId.startsWith(FLAT_LIST_ID) ? 20 : 10)

export const useListLimit = (key: string) =>
  useSidebarUiStore((ui) => ui.threadListLimits[key] ?? defaultLimitOf(key))

/** Returns the rows of a project's list, or of the list with the threads of all projects. */
export function useListEntries(projectId: string, projectThreads: readonly Thread[]): SidebarListEntry[] {
  const sortMode = usePanelStore((panels) => panels.threadSortMode)
  const collapsedWorktrees = useSidebarUiStore((ui) => ui.collapsedWorktrees)
  const visibleLimit = useListLimit(projectId)
  // Read for every list, because a hook can't be called conditionally. Only the flat list passes
  // it on; in a project's list, done rows count towards `visibleLimit`.
  const doneLimit = useListLimit(`${projectId}:done`)
  const panes = useThreadPanes()
  const liveBackgroundThreadIds = useLiveThreadIds(projectThreads)
  const experimentCandidateOrder = useCandidateIndexes()
  return useMemo(
    () =>
      buildSidebarThreadEntries({
        projectId,
        projectThreads,
        sortMode,
        collapsedWorktrees,
        visibleLimit,
        ...(projectId === FLAT_LIST_ID && { doneVisibleLimit: doneLimit }),
        openThreadIds: new Set(panes),
        liveBackgroundThreadIds,
        experimentCandidateOrder,
      }),
    [
      projectId,
      projectThreads,
      sortMode,
      collapsedWorktrees,
      visibleLimit,
      doneLimit,
      panes,
      liveBackgroundThreadIds,
      experimentCandidateOrder,
    ],
  )
}
