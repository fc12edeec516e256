import type { RuntimeEvent, RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadInput, ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { Histories } from '../history/histories.ts'

export type SwitchedInput = Pick<ThreadInput, 'config' | 'modelSwitchItemId'> &
  Pick<Partial<ThreadStart>, 'agentKind' | 'providerSwitch' | 'previousTurnModel'>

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

function lastModel(items: Histories['items'], threadId: string): string | undefined {
  for (const { item } of items.backwards(threadId)) {
    if (item.type === 'user_message') return item.payload.model as string | undefined
  }
  return undefined
}
