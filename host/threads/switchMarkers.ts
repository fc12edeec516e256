import { randomUUID } from 'node:crypto'
import type { RuntimeEvent, RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Histories } from '../history/histories.ts'
import type { SwitchedInput } from './launchInput.ts'

/**
 * The lines that tell of another agent or model from the next message on. The client shows them already, under the ids
 * that it sends along.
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
 * The id of a line of its own for a message that waited: when it was written, nobody knew which model would answer before
 * it. It would change the thread's model without a word.
 */
export function switchOfWaiting(
  { items }: Histories,
  threadId: string,
  { modelSwitchItemId, config }: SwitchedInput,
): string | undefined {
  const before = modelSwitchItemId ? undefined : lastModel(items, threadId)
  return before && before !== config.model ? `model-switch-${randomUUID()}` : modelSwitchItemId
}

/** None after another agent took over: it has said nothing yet. */
function lastModel(items: Histories['items'], threadId: string): string | undefined {
  for (const { item } of items.backwards(threadId)) {
    if (item.type === 'provider_handoff') return undefined
    if (item.type === 'user_message') return item.payload.model as string | undefined
  }
  return undefined
}
