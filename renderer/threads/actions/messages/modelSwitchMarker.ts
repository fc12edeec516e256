import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { insertItem } from './insertUserMessage.ts'

export type ModelSwitchMarker = { itemId: string; fromModel: string; toModel: string }

/** Adds a marker to the timeline if the next message goes to another model than the previous one. */
export function insertModelSwitchMarker({ id, config }: Thread): ModelSwitchMarker | undefined {
  const toModel = config.model.trim()
  const fromModel = toModel && lastTurnModel(id)
  if (!fromModel || fromModel === toModel) return undefined
  const itemId = `model-switch-${crypto.randomUUID()}`
  insertItem(id, itemId, 'model_switch', { fromModel, toModel, at: new Date().toISOString() })
  return { itemId, fromModel, toModel }
}

/**
 * The model that received the thread's last message. Undefined if no message was sent since the thread was
 * switched to another agent.
 */
export function lastTurnModel(threadId: string): string | undefined {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  for (const itemId of (runtimeItemIdsByThread[threadId] ?? []).toReversed()) {
    const { type, payload } = items[itemId] ?? {}
    if (type === 'provider_handoff') return undefined
    const model = type === 'model_switch' ? payload?.toModel : type === 'user_message' && payload?.model
    if (typeof model === 'string' && model) return model
  }
  return undefined
}
