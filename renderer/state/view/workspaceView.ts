import type { PaneLayout } from './paneLayout.ts'

export type ThreadView = {
  kind: 'thread'
  /** Each pane once: thread ids, and draft pane ids for new threads. */
  panes: string[]
  /** How the panes are split into rows and columns. `panes` then lists the leaves of this tree in order. */
  paneLayout?: PaneLayout
  /** Panes per row, top to bottom, for a view without `paneLayout`. Absent means one row. */
  rowLayout?: number[]
  /** Set while the view shows a group of threads. */
  activeGroupId?: string
}

/** What the main area of a window shows. */
export type WorkspaceView =
  | { kind: 'home' }
  | { kind: 'draft'; projectId: string }
  | ThreadView
  | { kind: 'experiment'; experimentId: string; projectId: string }
  | { kind: 'pullRequests' }
  | { kind: 'schedules' }

export type SavedGroupLayout = { panes: string[]; paneLayout?: PaneLayout }

export const homeView: WorkspaceView = { kind: 'home' }

/** Whether the user hasn't opened anything yet. Only then is the view replaced by a stored one. */
export function isUntouchedHome(view: WorkspaceView): boolean {
  return view.kind === 'home' && Object.keys(view).length === 1
}

const kinds: Record<WorkspaceView['kind'], true> = {
  home: true,
  draft: true,
  thread: true,
  experiment: true,
  pullRequests: true,
  schedules: true,
}

/** Whether this version knows the kind of view. A newer version may have stored another one. */
export function isKnownView(view: { kind: string }): view is WorkspaceView {
  return Object.hasOwn(kinds, view.kind)
}
