import type { KnownRuntimeItemType } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/**
 * Names every type of item, so that a new one doesn't compile until it is decided here. If a call were missing, a
 * revert could take another agent's changes for those of the thread.
 */
const ARE_TOOL_CALLS: Record<KnownRuntimeItemType, boolean> = {
  user_message: false,
  assistant_message: false,
  reasoning: false,
  plan: false,
  goal: false,
  error: false,
  tool_call: true,
  mcp_tool_call: true,
  dynamic_tool_call: true,
  image_view: false,
  command_execution: true,
  file_change: true,
  web_search: false,
  provider_handoff: false,
  model_switch: false,
  question_answer: false,
  pending_request: false,
}

/** Whether the item is a tool call, with which an agent may change files. */
export const isToolCall = (type: string): boolean =>
  (ARE_TOOL_CALLS as Record<string, boolean | undefined>)[type] === true
