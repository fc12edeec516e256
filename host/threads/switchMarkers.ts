import { randomUUID } from 'node:crypto'
import {
  type CapabilityOption,
  isModelBeforeSetup,
} from '../../renderer/contracts/records/agents/capabilities.ts'
import type { RuntimeEvent, RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Histories } from '../history/histories.ts'
import type { SwitchedInput } from './launchInput.ts'

/**
 * Creates the timeline's markers for a switch to another agent or model. If the client already shows them, it
 * has sent their ids, so that they don't appear twice.
 */
export function switchMarkers(
  { items }: Histories,
  threadId: string,
  { config, agentKind, providerSwitch, modelSwitchItemId, previousTurnModel }: SwitchedInput,
): RuntimeEvent[] {
  const markers: RuntimeEvent[] = []
  const add = (itemId: string, itemType: 'provider_handoff' | 'model_switch', payload: RuntimePayload) => {
    if (items.get(threadId, itemId)) return
    markers.push(
      { type: 'item.started', threadId, itemId, itemType, payload },
      { type: 'item.completed', threadId, itemId },
    )
  }
  if (providerSwitch) {
    const { handoffItemId, fromAgentKind } = providerSwitch
    add(handoffItemId, 'provider_handoff', { fromAgentKind, toAgentKind: agentKind })
  }
  const fromModel = modelSwitchItemId && (previousTurnModel || lastModel(items, threadId))
  if (modelSwitchItemId && fromModel) {
    add(modelSwitchItemId, 'model_switch', {
      fromModel,
      toModel: config.model,
      at: new Date().toISOString(),
    })
  }
  return markers
}

/**
 * Returns the id of the timeline marker that shows a change of the model before a queued message. If the
 * client has sent none, the host creates one, because the client may not have known which model would answer
 * the message before.
 */
export function switchOfWaiting(
  { items }: Histories,
  threadId: string,
  { modelSwitchItemId, config }: SwitchedInput,
  offered: readonly CapabilityOption[] | undefined,
): string | undefined {
  const before = modelSwitchItemId ? undefined : lastModel(items, threadId)
  const hasChanged = before && before !== config.model && !isModelBeforeSetup(before, offered)
  return hasChanged ? `model-switch-${randomUUID()}` : modelSwitchItemId
}

/** The model of the latest message. Undefined after a handoff, as the new agent hasn't had a message yet. */
function lastModel(items: Histories['items'], threadId: string): string | undefined {
  for (const { item } of items.backwards(threadId)) {
    if (item.type === 'provider_handoff') return undefined
    if (item.type === 'user_message') return item.payload.model as string | undefined
  }
  return undefined
}
