import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { isPlanProposalCall } from '../../../contracts/helpers/proposedPlan.ts'
import {
  findToolOutputImage,
  isAttachmentOnlyToolOutput,
  toolOutputHasImage,
} from '../../../contracts/images/refs.ts'
import { isCompactionCall, isSubAgentToolCall } from '../items/toolCalls.ts'
import type { RuntimeItem } from '../items/types.ts'
import { isActivityItem, isToolLikeItem } from './itemPlaces.ts'

export type RowRole = 'image' | 'step' | 'other'

const roles = new WeakMap<RuntimeItem, { userAttachmentPaths: ReadonlySet<string>; role: RowRole }>()

/**
 * Returns whether an item may share a row with other images, with other small steps, or with nothing. Cached,
 * because a run of steps is checked again whenever one is added. The cache is never outdated, because items
 * aren't changed in place.
 */
export function rowRoleOf(item: RuntimeItem, userAttachmentPaths: ReadonlySet<string>): RowRole {
  const known = roles.get(item)
  if (known?.userAttachmentPaths === userAttachmentPaths) return known.role
  const isStep = item.type === 'reasoning' || isGroupableActivityItem(item, userAttachmentPaths)
  const role = isStep ? 'step' : showsImages(item, userAttachmentPaths) ? 'image' : 'other'
  roles.set(item, { userAttachmentPaths, role })
  return role
}

/** Whether the item is a small step. The timeline shows a run of them as one row. */
export function isGroupableActivityItem(
  item: RuntimeItem,
  userAttachmentPaths: ReadonlySet<string>,
): boolean {
  const { payload } = item
  // Show failed steps in separate rows instead of grouping them.
  if (!isActivityItem(item) || payload.status === 'error') return false
  if (item.type === 'command_execution') return payload.exitCode == null || payload.exitCode === 0
  return !isToolLikeItem(item) || !hasRowOfItsOwn(item, userAttachmentPaths)
}

/** Whether the item shows images that the agent made or found. */
export function showsImages(item: RuntimeItem, userAttachmentPaths: ReadonlySet<string>): boolean {
  const { payload } = item
  if (!isToolLikeItem(item) || payload.status === 'error') return false
  if (!payload.images && !payload.result) return false
  return (
    toolOutputHasImage(payload, userAttachmentPaths) ||
    (Boolean(findToolOutputImage(payload)) && !isAttachmentOnlyToolOutput(payload, userAttachmentPaths))
  )
}

const imageMaker = /(?:generat|creat|edit|draw|paint)\w*image|image\w*(?:gen|edit|creat)/

/** Whether the tool call is still making an image. It then shares a row with finished images. */
export function mayYieldImages(item: RuntimeItem): boolean {
  const { name } = item.payload
  return (
    isToolLikeItem(item) &&
    item.state !== 'completed' &&
    typeof name === 'string' &&
    imageMaker.test(name.toLowerCase().replace(/[^a-z]/g, ''))
  )
}

function hasRowOfItsOwn(item: RuntimeItem, userAttachmentPaths: ReadonlySet<string>): boolean {
  const { payload } = item
  return (
    isSubAgentToolCall(payload) ||
    isCompactionCall(payload) ||
    isPlanProposalCall(payload) ||
    holdsAppPage(payload.result) ||
    showsImages(item, userAttachmentPaths)
  )
}

/** Whether an MCP server has returned an interactive page. */
function holdsAppPage(result: unknown): boolean {
  const content = isRecord(result) ? result.content : undefined
  return (
    Array.isArray(content) &&
    content.some((entry) => {
      const uri = isRecord(entry) && isRecord(entry.resource) && entry.resource.uri
      return typeof uri === 'string' && uri.startsWith('ui://')
    })
  )
}
