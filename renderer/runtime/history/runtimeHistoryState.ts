import { forgetThreadPromptIndex } from './threadPromptIndex.ts'

/** Compared by identity: async work must not apply its results if the generation changed since it began. */
export type HistoryGeneration = Readonly<Record<never, never>>

/** The progress of a search through older pages that was interrupted and will be continued later. */
export interface OlderHistoryScan {
  beforePosition: number
  boundaryItemId: string | null
  findingBoundary: boolean
}

/** A goal whose position in the history isn't known yet. It belongs somewhere before `beforeItemId`. */
export interface UnlocatedControl {
  id: string
  beforeItemId: string
  cursor: number
}

/**
 * The state of a thread's history in this window. The functions that load the history change this object in
 * place.
 */
export interface RuntimeHistoryState {
  generation: HistoryGeneration
  /** Where the next older page starts; null when there is none. */
  cursor: number | null | undefined
  /**
   * The ids of items that are shown although the history around them isn't loaded, such as the agent's
   * current goal or plan.
   */
  sparseControlIds: Set<string>
  needsRebase: boolean
  scan: OlderHistoryScan | null
  obsoleteGoalId: string | null
  unlocatedControl: UnlocatedControl | null
}

const states = new Map<string, RuntimeHistoryState>()

export function getRuntimeHistoryState(threadId: string): RuntimeHistoryState {
  let state = states.get(threadId)
  if (!state) {
    state = {
      generation: {},
      cursor: undefined,
      sparseControlIds: new Set(),
      needsRebase: false,
      scan: null,
      obsoleteGoalId: null,
      unlocatedControl: null,
    }
    states.set(threadId, state)
  }
  return state
}

export function isRuntimeHistoryStateCurrent(
  threadId: string,
  state: RuntimeHistoryState,
  generation: HistoryGeneration,
): boolean {
  return states.get(threadId) === state && state.generation === generation
}

/**
 * Makes everything stale that was read of a thread's history. Call when the host has rewritten that history.
 */
export function invalidateRuntimeHistoryState(threadId: string): void {
  forgetThreadPromptIndex(threadId)
  const state = states.get(threadId)
  if (state) Object.assign(state, { generation: {}, scan: null, needsRebase: true })
}

export function forgetRuntimeHistoryState(threadId: string): void {
  states.delete(threadId)
}

export function hasUnlocatedRuntimeControl(threadId: string): boolean {
  return Boolean(states.get(threadId)?.unlocatedControl)
}
