/*
 * Selects threads by project, the message waiting to launch a thread, and whether drafts exist.
 * Grouping is done once per thread list and kept in a weak map, so it relies on the list being
 * replaced, not mutated, when threads change.
 */
import { useShallow } from 'zustand/shallow'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PendingThreadLaunch } from '../app/launchSlice.ts'
import { useAppStore } from '../app/store.ts'
import type { AppState } from '../app/types.ts'
import { type DraftContent, isEmptyDraft } from '../drafts/draftContent.ts'

/**
 * One shared array for projects without threads, so repeated calls return the same reference.
 * Callers must not add to it.
 */
const noThreads: Thread[] = []
const threadsByProject = new WeakMap<readonly Thread[], ReadonlyMap<string, Thread[]>>()

/** Returns the project's threads without archived ones. Each list is grouped by project only once. */
export function selectProjectThreads(threads: readonly Thread[], projectId: string): Thread[] {
  let byProject = threadsByProject.get(threads)
  if (!byProject) threadsByProject.set(threads, (byProject = groupByProject(threads)))
  return byProject.get(projectId) ?? noThreads
}

function groupByProject(threads: readonly Thread[]): Map<string, Thread[]> {
  const groups = new Map<string, Thread[]>()
  for (const thread of threads) {
    if (thread.archived) continue
    const group = groups.get(thread.projectId)
    // Pushing keeps the order of the full list within each project.
    if (group) group.push(thread)
    else groups.set(thread.projectId, [thread])
  }
  return groups
}

type PendingLaunchView = Partial<PendingThreadLaunch>

export function selectPendingThreadLaunch(state: AppState, threadId: string): PendingLaunchView {
  // The object is new on every call, which is why the hook below compares it shallowly.
  // `mentionHandoff` is absent, not false, when there is no handoff.
  return {
    prompt: state.pendingThreadLaunches[threadId],
    segments: state.pendingLaunchSegments[threadId],
    userMessageItemId: state.pendingLaunchUserMessageItemIds[threadId],
    providerSwitch: state.pendingLaunchProviderSwitches[threadId],
    ...(state.pendingLaunchMentionHandoffs[threadId] && { mentionHandoff: true }),
  }
}

/** Returns the message with which the thread's pane should start its agent, without removing the message. */
export function usePendingThreadLaunch(threadId: string): PendingLaunchView {
  return useAppStore(useShallow((state) => selectPendingThreadLaunch(state, threadId)))
}

export function hasDraftContent(content: DraftContent): boolean {
  return !isEmptyDraft(content)
}

/**
 * The mere presence of an entry counts here, while the check for threads below also requires that
 * the content isn't empty.
 */
export const useHasProjectDraftContent = (projectId: string): boolean =>
  useAppStore(({ draftContents }) => draftContents[projectId] !== undefined)

export const useHasThreadDraftContent = (threadId: string): boolean =>
  useAppStore(({ threadDraftContents: { [threadId]: content } }) =>
    Boolean(content && hasDraftContent(content)),
  )
