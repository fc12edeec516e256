import type { AppState } from '../../state/app/types.ts'
import { threadsById } from '../../state/selectors/records.ts'
import type { ThreadRuntimeState } from '../../state/conversation/items/types.ts'

/*
 * The state of the files is recorded right before a message is sent, under that message's id. So the message
 * itself is the checkpoint to which the user can revert.
 */

/**
 * Whether the thread can be reverted to a message. The host must have the message, and a fork can't be
 * reverted into the part that it took from its source.
 */
export function selectCanRevertTo(state: AppState, threadId: string, userItemId: string): boolean {
  const delivery = state.runtimeItemsByIdByThread[threadId]?.[userItemId]?.payload.clientInputDelivery
  if (delivery) return false
  const throughItemId = threadsById(state.threads).get(threadId)?.forkedFrom?.throughItemId
  if (!throughItemId) return true
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const boundary = ids.indexOf(throughItemId)
  return boundary >= 0 && ids.includes(userItemId, boundary + 1)
}

/** Returns the finished turns for which the files were recorded before the turn, but not yet after it. */
export function selectTurnsToFinalize(state: ThreadRuntimeState, threadId: string) {
  const checkpoints = state.fileCheckpointsByThread[threadId] ?? {}
  const finalized = state.fileCheckpointTurnsByThread[threadId] ?? {}
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const anchors = new Set(state.runtimeCompletedTurnsByThread[threadId]?.map((turn) => turn.anchorItemId))
  const turns: { checkpointItemId: string; baseCheckpointItemId: string }[] = []
  let promptId: string | undefined
  for (const id of state.runtimeItemIdsByThread[threadId] ?? []) {
    if (items[id]?.type === 'user_message' && !items[id].parentItemId) promptId = id
    // Skip turns that consist only of their prompt. The files before and after such a turn would be stored
    // under the same id, so recording them again would overwrite the earlier state.
    if (promptId && promptId !== id && anchors.has(id) && checkpoints[promptId] && !finalized[id]) {
      turns.push({ checkpointItemId: id, baseCheckpointItemId: promptId })
    }
  }
  return turns
}
