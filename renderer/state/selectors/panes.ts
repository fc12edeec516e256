/*
 * Answers questions about the current view: which panes, project and worktree it shows and where
 * the focus is. The selectors are pure functions over a slice of the app state, and the hooks at
 * the end bind them to the store. A pane id is either a draft id that carries its project or a
 * thread id, so project lookups try the draft reading before the thread list. Only views of kind
 * `thread` have panes.
 */
import { useShallow } from 'zustand/shallow'
import type { AppState } from '../app/types.ts'
import { useAppStore } from '../app/store.ts'
import { getDraftPaneProjectId } from '../drafts/draftPaneId.ts'
import { threadsById } from './records.ts'

type ViewState = Pick<AppState, 'view' | 'threads'>

const noPanes: string[] = []

export function resolveFocusedPane(panes: readonly string[], focusedPaneId: string | null): string | null {
  // A focused id that is no longer among the panes is ignored: with panes `a` and `b` and the
  // focus on `closed`, the result is `a`. An empty list gives null.
  return focusedPaneId !== null && panes.includes(focusedPaneId) ? focusedPaneId : (panes[0] ?? null)
}

export function selectFocusedPaneId({
  view,
  focusedPaneId,
}: Pick<AppState, 'view' | 'focusedPaneId'>): string | null {
  return view.kind === 'thread' ? resolveFocusedPane(view.panes, focusedPaneId) : null
}

/** The project that the window shows. With several panes, that of the first one. */
export function selectActiveProjectId({ view, threads }: ViewState): string | null {
  if (view.kind === 'draft' || view.kind === 'experiment') return view.projectId
  const paneId = view.kind === 'thread' ? view.panes[0] : undefined
  if (paneId === undefined) return null
  return getDraftPaneProjectId(paneId) ?? threadsById(threads).get(paneId)?.projectId ?? null
}

/** The project of the focused pane, if there are panes. */
export function selectFocusedProjectId(state: ViewState & Pick<AppState, 'focusedPaneId'>): string | null {
  const paneId = selectFocusedPaneId(state)
  const projectId =
    paneId && (getDraftPaneProjectId(paneId) ?? threadsById(state.threads).get(paneId)?.projectId)
  // Falls back to the first pane's project, or to the view's own one, when nothing is focused or
  // the focused pane's project is unknown.
  return projectId || selectActiveProjectId(state)
}

/**
 * Whether the thread is on screen. While the first pane is switching to another thread, that thread already
 * counts as shown, and the previous one no longer does.
 */
export function selectIsThreadShown(
  { view, pendingActiveThreadId }: Pick<AppState, 'view' | 'pendingActiveThreadId'>,
  threadId: string,
): boolean {
  const panes = view.kind === 'thread' ? view.panes : noPanes
  if (pendingActiveThreadId === null) return panes.includes(threadId)
  // Index 0 is the pane being replaced, so only later positions count. With panes `a` and `b` and
  // `c` pending, `b` and `c` are shown and `a` is not. The pending thread counts in any kind of
  // view.
  return pendingActiveThreadId === threadId || panes.indexOf(threadId) > 0
}

export function selectIsProjectDraftShown(state: ViewState, projectId: string): boolean {
  const { view } = state
  if (view.kind === 'draft') return view.projectId === projectId
  return view.kind === 'thread' && view.panes.length === 0 && selectActiveProjectId(state) === projectId
}

/** The worktree of the first visible thread that has one. */
export function selectActiveWorktreePath({ view, threads }: ViewState): string | null {
  if (view.kind !== 'thread') return null
  for (const paneId of view.panes) {
    const worktreePath = threadsById(threads).get(paneId)?.worktreePath
    // Panes without a thread record or a worktree are passed over, so a later pane can supply the
    // path.
    if (worktreePath) return worktreePath
  }
  return null
}

export const useFocusedPaneId = () => useAppStore(selectFocusedPaneId)
export const useActiveProjectId = () => useAppStore(selectActiveProjectId)
export const useActiveWorktreePath = () => useAppStore(selectActiveWorktreePath)
export const useIsThreadShown = (threadId: string) =>
  useAppStore((state) => selectIsThreadShown(state, threadId))
export const useIsProjectDraftShown = (projectId: string) =>
  useAppStore((state) => selectIsProjectDraftShown(state, projectId))
export const useThreadPaneCount = () =>
  useAppStore(({ view }) => (view.kind === 'thread' ? view.panes.length : 0))

/**
 * The shallow comparison keeps the previous array while the ids and their order are the same, so a
 * replaced but equal view doesn't render again.
 */
export const useThreadPanes = () =>
  useAppStore(useShallow(({ view }) => (view.kind === 'thread' ? view.panes : noPanes)))
