import { startTransition } from 'react'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { setThreadGroupsOnHost } from '../../remote/catalog/intents.ts'
import { useAppStore } from '../../state/app/store.ts'
import { createDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { dockPanelTab } from '../../threads/actions/panels/dockPanelTab.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import { isThreadLocked } from '../../threads/actions/threadLocks.ts'
import { groupLabel } from '../panes/groupLabel.ts'
import type {
  DragSource,
  MainPanelSource,
  PaneDropIndicator,
  PanelDockIndicator,
  PaneSource,
  SidebarRowSource,
} from './dragData.ts'
import { reorderProjectOnHost, reorderThreadOnHost } from './reorderOnHost.ts'
import { isFlat, projectReorderTarget, type SortEnd, threadReorderTarget } from './reorderTargets.ts'

type DropHandlers = {
  /** Returns whether the row has moved. */
  onSidebarSortEnd: (source: SidebarRowSource, sort: SortEnd) => boolean | Promise<boolean>
  onPaneDrop: (source: PaneSource, indicator: PaneDropIndicator) => void
  onMainPanelDrop: (source: MainPanelSource) => void
  onPanelDockDrop: (source: Extract<DragSource, { type: 'panel-tab' }>, dock: PanelDockIndicator) => void
}

/** Applies a finished drag to the stores. */
export const dropHandlers: DropHandlers = {
  onSidebarSortEnd(source, sort) {
    const { projects, threads } = useAppStore.getState()
    if (source.type === 'project') {
      const projectIds = projects.map(({ id }) => id)
      const target = projectReorderTarget(projectIds, source.projectId, sort)
      return target !== null && reorderProjectOnHost(source.projectId, target)
    }
    if (source.type !== 'thread' || isThreadLocked(source.threadId)) return false
    const target = threadReorderTarget(threads, source, sort)
    return (
      target !== null && reorderThreadOnHost(source.threadId, target, isFlat(source) ? 'catalog' : 'project')
    )
  },

  onPaneDrop(source, indicator) {
    const { view } = useAppStore.getState()
    if (view.kind !== 'thread') return
    startTransition(() => {
      if (source.type === 'pane') return movePane(source.paneId, indicator)
      if (source.type === 'new-thread') return placePane(createDraftPaneId(source.projectId), indicator)
      if (isThreadLocked(source.threadId) || view.panes.includes(source.threadId)) return
      placePane(source.threadId, indicator)
      useAppStore.getState().requestComposerFocus(source.threadId)
      // Don't add the thread to an experiment. It would count as a candidate, and wait for a worktree that
      // never comes.
      if (view.activeGroupId && !getExperimentById(view.activeGroupId))
        joinGroup(source.threadId, view.activeGroupId)
    })
  },

  onMainPanelDrop(source) {
    const worktreePath = source.type === 'project' ? undefined : source.worktreePath
    const panel = source.type === 'sidebar-panel' ? source.panel : 'files'
    const open = { files: openFilesPanel, git: openGitReview, terminal: openProjectTerminal }[panel]
    open(source.projectId, worktreePath)
  },

  onPanelDockDrop: ({ tab }, dock) => startTransition(() => dockPanelTab(tab, dock)),
}

function placePane(paneId: string, drop: PaneDropIndicator): void {
  const { replacePaneById, splitPaneById, insertPaneAtLayoutTarget } = useAppStore.getState()
  if (drop.kind === 'replace') replacePaneById(paneId, drop.paneId)
  else if (drop.kind === 'split-pane') splitPaneById(paneId, drop.paneId, drop.edge)
  else insertPaneAtLayoutTarget(paneId, drop.target)
}

function movePane(paneId: string, drop: PaneDropIndicator): void {
  const { swapPanes, movePaneToLayoutTarget } = useAppStore.getState()
  if (drop.kind === 'insert-split') movePaneToLayoutTarget(paneId, drop.target)
  else if (drop.paneId === paneId) return
  else if (drop.kind === 'replace') swapPanes(paneId, drop.paneId)
  else movePaneToLayoutTarget(paneId, { paneId: drop.paneId, edge: drop.edge })
}

function joinGroup(threadId: string, groupId: string): void {
  const groupName = groupLabel(useAppStore.getState().threads, groupId)
  const group = { groupId, ...(groupName && { groupName }) }
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) => (thread.id === threadId ? { ...thread, ...group } : thread)),
  }))
  setThreadGroupsOnHost([{ threadId, ...group }])
}
