import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { isModelBeforeSetup } from '../../../contracts/records/agents/capabilities.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { insertItem } from './insertUserMessage.ts'

export type ModelSwitchMarker = { itemId: string; fromModel: string; toModel: string }

/** Adds a marker to the timeline if the next message goes to another model than the previous one. */
export function insertModelSwitchMarker(thread: Thread): ModelSwitchMarker | undefined {
  const { id, config } = thread
  const toModel = config.model.trim()
  const fromModel = toModel && lastTurnModel(id)
  if (!fromModel || fromModel === toModel || isModelBeforeSetup(fromModel, modelsOf(thread))) return undefined
  const itemId = `model-switch-${crypto.randomUUID()}`
  insertItem(id, itemId, 'model_switch', { fromModel, toModel, at: new Date().toISOString() })
  return { itemId, fromModel, toModel }
}

function modelsOf({ agentKind, remoteServerId }: Thread) {
  const { windows, wsl } = getHostAgentStatusLists(remoteServerId)
  return [...windows, ...wsl].find(({ kind }) => kind === agentKind)?.capabilities.models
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
