import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

const LONG_TEXT = 16_000

const DETAILED: ReadonlySet<string> = new Set([
  'command_execution',
  'file_change',
  'tool_call',
  'mcp_tool_call',
  'dynamic_tool_call',
])

/** Leaves out long results and outputs, which stay closed in the timeline until someone opens them. */
export function deferDetails(item: HostRuntimeItem): HostRuntimeItem {
  if (!DETAILED.has(item.type) || item.state !== 'completed') return item
  const { command_output, file_change_output, ...streams } = item.streams
  const { result, args, ...payload } = item.payload
  const length =
    (command_output?.length ?? 0) + (file_change_output?.length ?? 0) + sizeOf(result) + sizeOf(args)
  return length <= LONG_TEXT ? item : { ...item, payload, streams, detailsDeferred: true }
}

function sizeOf(value: unknown): number {
  return value === undefined ? 0 : JSON.stringify(value).length
}
