import type { KnownRuntimeItemType } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { RuntimeItem } from '../items/types.ts'

/**
 * Where an item is shown: in a row of the conversation, or in a separate panel (`dock`). Small items of the
 * kinds `tool` and `step` can share a row.
 */
type ItemPlace = 'row' | 'tool' | 'step' | 'dock'

/** Where a conversation shows each kind of item. */
const PLACES: Record<KnownRuntimeItemType, ItemPlace> = {
  user_message: 'row',
  question_answer: 'row',
  assistant_message: 'row',
  reasoning: 'row',
  plan: 'row',
  error: 'row',
  provider_handoff: 'row',
  model_switch: 'row',
  tool_call: 'tool',
  mcp_tool_call: 'tool',
  dynamic_tool_call: 'tool',
  image_view: 'tool',
  command_execution: 'step',
  file_change: 'step',
  web_search: 'step',
  goal: 'dock',
  pending_request: 'dock',
}
const places: ReadonlyMap<string, ItemPlace> = new Map(Object.entries(PLACES))

/** Returns where a conversation shows an item. Undefined for a type that only newer hosts know. */
export const itemPlace = ({ type }: RuntimeItem): ItemPlace | undefined => places.get(type)

export const isToolLikeItem = (item: RuntimeItem): boolean => itemPlace(item) === 'tool'

/** Whether the item is something that the agent did, with any tool. */
export function isActivityItem(item: RuntimeItem): boolean {
  const place = itemPlace(item)
  return place === 'tool' || place === 'step'
}
