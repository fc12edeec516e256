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
 * How an item may share a row: with other images, or with other small steps. Items never change, so each is looked
 * at once: a run of steps is read again whenever one is added to it.
 */
export function rowRoleOf(item: RuntimeItem, userAttachmentPaths: ReadonlySet<string>): RowRole {
  const known = roles.get(item)
  if (known?.userAttachmentPaths === userAttachmentPaths) return known.role
  const isStep = item.type === 'reasoning' || isGroupableActivityItem(item, userAttachmentPaths)
  const role = isStep ? 'step' : showsImages(item, userAttachmentPaths) ? 'image' : 'other'
  roles.set(item, { userAttachmentPaths, role })
  return role
}

/** Whether the item is one of many small steps, of which the timeline shows a run as one row. */
export function isGroupableActivityItem(
  item: RuntimeItem,
  userAttachmentPaths: ReadonlySet<string>,
): boolean {
  const { payload } = item
  // What went wrong stays in sight.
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

/** A call that is still making an image waits among the images that are there. */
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

/** An MCP server may answer with a page to use. */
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
