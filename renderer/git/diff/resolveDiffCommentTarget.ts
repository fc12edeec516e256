/*
 * Chooses a composer by trying candidates from the most to the least specific: the review's
 * origin, an open draft, the visible panes, the latest active thread and finally the key of a new
 * thread. Apart from that last key, a candidate counts only if it belongs to the same project and
 * worktree.
 */
import { worktreeComposerKey } from '../../composer/inbox/drainComposerInputInbox.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import type { useAppStore } from '../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'

type Shown = Pick<ReturnType<typeof useAppStore.getState>, 'view' | 'focusedPaneId' | 'threads'>

/**
 * Returns the id of the composer to which a comment on a diff is added: the nearest one that works in the
 * same checkout.
 */
export function resolveDiffCommentTarget(
  { view, focusedPaneId, threads }: Shown,
  projectId: string,
  worktreePath: string | undefined,
  originComposerId?: string,
): string {
  // An empty path in a thread means the project's own folder, just like undefined in the
  // parameter.
  const worksHere = (thread: Thread) =>
    thread.projectId === projectId && (thread.worktreePath || undefined) === worktreePath
  const matches = (key: string) =>
    (!worktreePath && getDraftPaneProjectId(key) === projectId) ||
    threads.some((thread) => thread.id === key && worksHere(thread))
  const newThread = worktreePath ? worktreeComposerKey(projectId, worktreePath) : `draft:${projectId}`

  if (originComposerId && matches(originComposerId)) return originComposerId
  if (view.kind === 'draft' && view.projectId === projectId && !worktreePath) return newThread
  const panes = view.kind === 'thread' ? view.panes.filter(matches) : []
  const [latest] = threads
    .filter((thread) => worksHere(thread) && !thread.archived && !thread.done && !isSideChatThread(thread.id))
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  // If panes A and B both match and B has the focus, B is returned. If the focus is on a pane that
  // doesn't match, it is A.
  return panes.find((pane) => pane === focusedPaneId) ?? panes[0] ?? latest?.id ?? newThread
}
