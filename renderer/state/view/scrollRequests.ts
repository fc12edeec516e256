import type { AppState } from '../app/types.ts'
import { dropKey, setKey } from '../app/recordKeys.ts'

/*
 * How other screens ask a conversation to scroll. Its timeline performs the requests, and clears those to
 * scroll to a prompt.
 */

export function requestScrollToBottom(state: AppState, threadId: string): Partial<AppState> {
  const tokens = state.chatScrollToBottomTokens
  return {
    chatScrollToBottomTokens: setKey(tokens, threadId, (tokens[threadId] ?? 0) + 1),
    ...forgetPromptRequest(state, threadId),
  }
}

export function forgetPromptRequest(state: AppState, threadId: string): Partial<AppState> {
  return { chatScrollToPromptRequests: dropKey(state.chatScrollToPromptRequests, threadId) }
}

/**
 * Asks the conversation to scroll the next new prompt to its top. With `accumulate`, adds one more prompt to
 * a request that is still open.
 */
export function requestScrollToPrompt(
  state: AppState,
  threadId: string,
  accumulate: boolean,
): Partial<AppState> {
  const requests = state.chatScrollToPromptRequests
  const earlier = accumulate ? (requests[threadId]?.remaining ?? 0) : 0
  const request = { afterItemId: findLastPromptId(state, threadId), remaining: earlier + 1 }
  return { chatScrollToPromptRequests: setKey(requests, threadId, request) }
}

function findLastPromptId(state: AppState, threadId: string): string | null {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const isPrompt = (id: string) => items[id]?.type === 'user_message' && !items[id].parentItemId
  return state.runtimeItemIdsByThread[threadId]?.findLast(isPrompt) ?? null
}
