/*
 * Works out which project, thread and worktree a command applies to. Both functions read the app
 * store afresh on each call. The sidebar lookup falls back to the pane lookup when no row has the
 * focus.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { resolveFocusedPane, selectActiveProjectId } from '../../state/selectors/panes.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { resolveFocusTarget } from './focusTargets.ts'

export type CommandTarget = {
  project: Project | undefined
  thread: Thread | undefined
  draftProjectId: string | null
  worktreePath: string | undefined
}

/** Returns what a command acts on: the content of the focused pane, or else the open project. */
export function resolveCommandTarget(): CommandTarget {
  const state = useAppStore.getState()
  // Outside the thread view there is no pane, so thread and draft stay empty and only the open
  // project can be found.
  const paneId =
    state.view.kind === 'thread' ? resolveFocusedPane(state.view.panes, state.focusedPaneId) : null
  const draftProjectId = paneId && getDraftPaneProjectId(paneId)
  const thread = paneId ? threadsById(state.threads).get(paneId) : undefined
  // A draft names its project in its pane ID, so that comes first, then the thread's project, then
  // the open one.
  const projectId = draftProjectId ?? thread?.projectId ?? selectActiveProjectId(state)
  const project = projectId ? projectsById(state.projects).get(projectId) : undefined
  return { project, thread, draftProjectId, worktreePath: thread?.worktreePath ?? undefined }
}

/** Returns the thread of the focused sidebar row, or else the open one. */
export function resolveThreadInFocus(target?: unknown): Thread | undefined {
  const row = resolveFocusTarget(target)?.closest('[data-sidebar-thread]')
  const threadId = row?.getAttribute('data-sidebar-thread')
  // If a row has the focus but its thread is gone, the result is `undefined`. It doesn't fall back
  // to the open thread, which would make the command act on a thread that the user didn't pick.
  return threadId ? threadsById(useAppStore.getState().threads).get(threadId) : resolveCommandTarget().thread
}
