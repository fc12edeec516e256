import type { RightPanelTab } from '../../state/panels/panelState.ts'
import type { PaneAxis, PaneEdge, PaneLayoutTarget } from '../../state/view/paneLayout.ts'

export type ThreadDragSource = {
  type: 'thread'
  threadId: string
  projectId: string
  worktreePath?: string | undefined
  /** The sortable list that contains the row. */
  sortGroup?: string | undefined
  sortIndex?: number | undefined
  sortDisabled?: boolean | undefined
}

export type SidebarRowSource =
  | ThreadDragSource
  | { type: 'project'; projectId: string }
  | { type: 'worktree-group'; projectId: string; worktreePath: string }

/** The `data` of a draggable element. Its `type` is also passed to the drag library as the element's type. */
export type DragSource =
  | SidebarRowSource
  | { type: 'pane'; paneId: string }
  | { type: 'new-thread'; projectId: string }
  | {
      type: 'sidebar-panel'
      panel: 'files' | 'git' | 'terminal'
      projectId: string
      worktreePath?: string | undefined
    }
  | { type: 'panel-tab'; tab: RightPanelTab }
  | { type: 'editor-tab'; path: string }

export type PanelDockZone = 'bottom-panel' | 'right-panel'

/** The `data` of a drop target. Sortable rows use the data of their drag source. */
export type DropTarget =
  | SidebarRowSource
  | { type: 'pane-drop-zone'; paneId: string }
  | ({ type: 'pane-insert-zone'; zoneId: string } & PaneLayoutTarget)
  | { type: 'main-panel-drop-zone' }
  | { type: 'panel-dock-zone'; zone: PanelDockZone }

export type PaneDropIndicator =
  | { kind: 'replace'; paneId: string }
  | { kind: 'split-pane'; paneId: string; edge: PaneEdge }
  | { kind: 'insert-split'; target: PaneLayoutTarget; zoneId: string }

/** How a pane marks a drop: it would be replaced, get a new neighbour, or neither. */
export type PaneDropMark = 'replace' | `insert-${PaneEdge}` | false

export type PanelDockIndicator = { zone: PanelDockZone; placement: PaneEdge }

/** The sort group of the list that holds the threads of all projects. */
export const FLAT_THREAD_SORT_GROUP = 'flat-threads'
/** Prefix of the sort group of a project's list that mixes the threads of all its worktrees. */
export const PROJECT_ENTRIES_SORT_GROUP = 'project-entries:'

export const PANE_SOURCE_TYPES = ['pane', 'thread', 'new-thread']

type SourceOf<Type> = Extract<DragSource, { type: Type }>
export type PaneSource = SourceOf<'pane' | 'thread' | 'new-thread'>
export type MainPanelSource = SourceOf<'sidebar-panel' | 'project' | 'worktree-group'>

export const isPaneSource = (source: DragSource): source is PaneSource =>
  PANE_SOURCE_TYPES.includes(source.type)

export const isMainPanelSource = (source: DragSource): source is MainPanelSource =>
  source.type === 'sidebar-panel' || source.type === 'project' || source.type === 'worktree-group'

export const isSidebarRow = (data: DragSource | DropTarget): data is SidebarRowSource =>
  data.type === 'thread' || data.type === 'project' || data.type === 'worktree-group'

export function insertZoneId(axis: PaneAxis, path: readonly number[], index: number): string {
  return `pane-insert:${axis}:${path.join('-')}:${index}`
}
