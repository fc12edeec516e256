import type { PaneLayout } from './paneLayout.ts'

export type ThreadView = {
  kind: 'thread'
  /** Every pane once: thread ids, and draft pane ids for new threads. */
  panes: string[]
  /** Decides the arrangement when present; `panes` are then its leaves in tree order. */
  paneLayout?: PaneLayout
  /** Panes per row, top to bottom, for a view without a tree. Absent means one row. */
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

/** A thread group's arrangement as it last stood. */
export type SavedGroupLayout = { panes: string[]; paneLayout?: PaneLayout }

export const homeView: WorkspaceView = { kind: 'home' }

/** Whether nobody has opened anything yet; only such a view gives way to a stored one. */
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

/** A stored view may be of a newer version, which shows things that this one doesn't know. */
export function isKnownView(view: { kind: string }): view is WorkspaceView {
  return Object.hasOwn(kinds, view.kind)
}
