import { readMcpAppDescriptor } from '../../renderer/contracts/records/extensions/mcpApp.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { findToolOutputImage, toolOutputHasImage } from '../../renderer/contracts/images/refs.ts'
import { PLAN_PROPOSAL } from '../agents/toolPayload.ts'
import { isToolCall } from './isToolCall.ts'

const LONG_TEXT = 16_000
/**
 * The arguments of a tool call are kept up to this length, because the timeline shows them in the title of
 * its row.
 */
const SHORT_ARGUMENTS = 2000

/**
 * Leaves out long results and outputs. The timeline shows them collapsed, and loads them when the user opens
 * the row.
 */
export function deferDetails(item: HostRuntimeItem): HostRuntimeItem {
  if (!isToolCall(item.type) || item.state !== 'completed') return item
  const { command_output, file_change_output, ...streams } = item.streams
  const { result, args, changes, ...payload } = item.payload
  const length =
    (command_output?.length ?? 0) + (file_change_output?.length ?? 0) + sizeOf([result, args, changes])
  if (length <= LONG_TEXT || isShownOpen(item.payload)) return item
  const asked = args !== undefined && sizeOf(args) <= SHORT_ARGUMENTS ? { args } : {}
  return { ...item, payload: { ...payload, ...asked }, streams, detailsDeferred: true }
}

/** Whether the timeline shows the item's content without a click: images, apps, and plans to approve. */
function isShownOpen(payload: HostRuntimeItem['payload']): boolean {
  if (payload.name === PLAN_PROPOSAL) return true
  const hasImage = findToolOutputImage(payload) !== undefined || toolOutputHasImage(payload)
  return hasImage || readMcpAppDescriptor(payload.result) !== undefined
}

const sizeOf = (value: unknown) => JSON.stringify(value).length
