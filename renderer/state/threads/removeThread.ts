/*
 * Builds store patches that take threads out of the view or out of the store, without changing the
 * given state themselves. Removing a thread includes hiding it, then drops its key from each
 * record listed in `keyedByThread`.
 */
import { dropKey } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { removePanes } from '../view/viewPanes.ts'

/** Removes threads from the view. Their records stay. */
export function hideThreads(
  state: Pick<AppState, 'view' | 'keepAlivePaneIds'>,
  threadIds: readonly string[],
): Pick<AppState, 'view' | 'keepAlivePaneIds'> {
  const { view, keepAlivePaneIds } = state
  // Keeps the same array if none of its panes is affected.
  return {
    view: removePanes(view, threadIds),
    keepAlivePaneIds: keepAlivePaneIds.some((id) => threadIds.includes(id))
      ? keepAlivePaneIds.filter((id) => !threadIds.includes(id))
      : keepAlivePaneIds,
  }
}

/** Removes a thread and everything that the store keeps for it. */
export function removeThread(state: AppState, threadId: string): Partial<AppState> {
  const patch: Partial<AppState> = {
    threads: state.threads.filter(({ id }) => id !== threadId),
    ...hideThreads(state, [threadId]),
  }
  for (const field of keyedByThread) {
    // Reading from `state` rather than `patch` is enough, because no field is listed twice or
    // already set in the patch. `Object.assign` avoids having to match each field with its own
    // value type.
    Object.assign(patch, { [field]: dropKey<unknown>(state[field], threadId) })
  }
  return patch
}

/**
 * A new record keyed by thread id must be added here, or its entries outlive their threads.
 * `satisfies` rejects names that aren't in `AppState`, but doesn't notice one that was left out.
 */
const keyedByThread = [
  'chatPromptAnchorIds',
  'chatScrollToBottomTokens',
  'chatScrollToPromptRequests',
  'threadDraftContents',
  'mcpLaunchCustomServerNamesByThreadId',
  'provisioningWorktreeThreadIds',
  'lastRuntimeConfigByThreadId',
  'pendingByThreadId',
  'interruptedTurnStatementsByThreadId',
  'runtimeLaunchConfigByThreadId',
  'threadMentionToolsAvailableByThreadId',
  'lastViewedAtByThreadId',
  'pendingThreadLaunches',
  'pendingLaunchSegments',
  'pendingLaunchUserMessageItemIds',
  'pendingLaunchProviderSwitches',
  'pendingLaunchMentionHandoffs',
  'connectingThreadIds',
  'pendingSteerByThreadId',
  'openSubAgentByThread',
  'runtimeItemIdsByThread',
  'runtimeItemsByIdByThread',
  'runtimeRequestsByThread',
  'runtimeContextByThread',
  'runtimeBackgroundTasksByThread',
  'runtimeStructuralVersionByThread',
  'runtimeCompletedTurnsByThread',
  'runtimeOpenTurnByThread',
  'runtimeHydrationStatus',
  'fileCheckpointsByThread',
  'fileCheckpointTurnsByThread',
] as const satisfies (keyof AppState)[]
