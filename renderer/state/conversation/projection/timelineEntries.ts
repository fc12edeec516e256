import type { RuntimeItem } from '../items/types.ts'
import { mayYieldImages, rowRoleOf } from './groupableItems.ts'

/** One row of the conversation. */
export type TimelineEntry =
  | { kind: 'item'; id: string }
  | { kind: 'image_group'; id: string; itemIds: string[] }
  | { kind: 'tool_call_group'; id: string; itemIds: string[] }

export type BuiltEntries = {
  entries: TimelineEntry[]
  /** For each entry, the position of its first item in the list of ids. */
  starts: number[]
}

/**
 * Combines runs of small steps, and runs of images, into one row each. Items with children are never grouped,
 * because their row leads to the children.
 */
export function buildTimelineEntries(
  items: Readonly<Record<string, RuntimeItem>>,
  ids: readonly string[],
  parentLinks: { has: (id: string) => boolean },
  userAttachmentPaths: ReadonlySet<string>,
): BuiltEntries {
  const entries: TimelineEntry[] = []
  const starts: number[] = []
  const joins = (id: string | undefined, test: (item: RuntimeItem) => boolean) => {
    const item = id === undefined || parentLinks.has(id) ? undefined : items[id]
    return item !== undefined && test(item)
  }
  const isImage = (item: RuntimeItem) => rowRoleOf(item, userAttachmentPaths) === 'image'
  const isImageOrPending = (item: RuntimeItem) => isImage(item) || mayYieldImages(item)
  const isStep = (item: RuntimeItem) => rowRoleOf(item, userAttachmentPaths) === 'step'

  for (let start = 0; start < ids.length;) {
    const id = ids[start]!
    let end = start + 1
    starts.push(start)
    if (joins(id, isImage)) {
      while (joins(ids[end], isImageOrPending)) end++
      entries.push({ kind: 'image_group', id: `image-group:${id}`, itemIds: ids.slice(start, end) })
    } else {
      if (joins(id, isStep)) while (joins(ids[end], isStep)) end++
      entries.push(
        end === start + 1
          ? { kind: 'item', id }
          : { kind: 'tool_call_group', id: `tool-call-group:${id}`, itemIds: ids.slice(start, end) },
      )
    }
    start = end
  }
  return { entries, starts }
}

/** Returns all items that the row shows. */
export function entryItemIds(entry: TimelineEntry): readonly string[] {
  return entry.kind === 'item' ? [entry.id] : entry.itemIds
}

export function isSameEntry(a: TimelineEntry | undefined, b: TimelineEntry): boolean {
  if (a?.kind !== b.kind || a.id !== b.id) return false
  const [idsOfA, idsOfB] = [entryItemIds(a), entryItemIds(b)]
  return idsOfA.length === idsOfB.length && idsOfA.every((id, index) => id === idsOfB[index])
}
