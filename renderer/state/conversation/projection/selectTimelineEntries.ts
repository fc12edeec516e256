import type { ThreadRuntimeState } from '../items/types.ts'
import { selectChildIndex, selectChildItemIds } from './childItems.ts'
import { selectDisplayedItems } from './displayedItems.ts'
import { createProjectionCache } from './projectionCache.ts'
import {
  buildTimelineEntries,
  isSameEntry,
  type BuiltEntries,
  type TimelineEntry,
} from './timelineEntries.ts'
import { selectUserAttachmentImagePaths } from './userAttachmentPaths.ts'

type CachedEntries = BuiltEntries & {
  version: number
  displayedIds: readonly string[]
  userAttachmentPaths: ReadonlySet<string>
}

const cache = createProjectionCache<CachedEntries>()
const childCache = createProjectionCache<CachedEntries>()
const noEntries: readonly TimelineEntry[] = []

/**
 * Returns the rows of a thread's conversation. This is called for every visible thread on every change of the
 * store. So it returns the same list until a row changes, and rebuilds only what follows the first change.
 */
export function selectTimelineEntries(
  state: ThreadRuntimeState,
  threadId: string,
  hiddenItemId = '',
): readonly TimelineEntry[] {
  const displayed = selectDisplayedItems(state, threadId, hiddenItemId)
  if (displayed.ids.length === 0) return noEntries
  const userAttachmentPaths = selectUserAttachmentImagePaths(state, threadId)
  const cached = cache.get(threadId, hiddenItemId)
  const { version } = displayed.seen
  const hasSamePaths = cached?.userAttachmentPaths === userAttachmentPaths
  if (cached && hasSamePaths && cached.version === version) return cached.entries

  const isOneBehind = cached !== undefined && hasSamePaths && cached.version === version - 1
  const stableLength = isOneBehind ? displayed.stableLength : 0
  const built = rebuild(state, threadId, cached, displayed.ids, stableLength, userAttachmentPaths)
  cache.set(threadId, { ...built, version, displayedIds: displayed.ids, userAttachmentPaths }, hiddenItemId)
  return built.entries
}

/** Returns the rows for an item's children, for instance the steps of a sub-agent. */
export function selectChildTimelineEntries(
  state: ThreadRuntimeState,
  threadId: string,
  parentItemId: string,
): readonly TimelineEntry[] {
  const childIds = selectChildItemIds(state, threadId, parentItemId)
  if (childIds.length === 0) return noEntries
  const version = state.runtimeStructuralVersionByThread[threadId] ?? 0
  const userAttachmentPaths = selectUserAttachmentImagePaths(state, threadId)
  const cached = childCache.get(threadId, parentItemId)
  const isCurrent =
    cached?.displayedIds === childIds &&
    cached.version === version &&
    cached.userAttachmentPaths === userAttachmentPaths
  if (isCurrent) return cached.entries

  const built = rebuild(state, threadId, cached, childIds, 0, userAttachmentPaths)
  childCache.set(threadId, { ...built, version, displayedIds: childIds, userAttachmentPaths }, parentItemId)
  return built.entries
}

/**
 * Builds the rows again from the first change on. Later rows that turn out to be equal keep their identity.
 */
function rebuild(
  state: ThreadRuntimeState,
  threadId: string,
  cached: CachedEntries | undefined,
  ids: readonly string[],
  stableLength: number,
  userAttachmentPaths: ReadonlySet<string>,
): BuiltEntries {
  // The row before the change may be a group of steps that now continues, so rebuild it, too.
  const firstChanged = cached?.starts.findLastIndex((start) => start < stableLength) ?? -1
  const kept = Math.max(0, firstChanged)
  const start = cached?.starts[kept] ?? 0
  const { entries: rebuilt, starts } = buildTimelineEntries(
    state.runtimeItemsByIdByThread[threadId] ?? {},
    start === 0 ? ids : ids.slice(start),
    selectChildIndex(state, threadId),
    userAttachmentPaths,
  )
  const known = cached?.entries ?? []
  const tail = rebuilt.map((entry, index) => {
    const before = known[kept + index]
    return before && isSameEntry(before, entry) ? before : entry
  })
  const isUnchanged =
    known.length === kept + tail.length && tail.every((entry, index) => entry === known[kept + index])
  if (cached && isUnchanged) return { entries: cached.entries, starts: cached.starts }
  return {
    entries: known.slice(0, kept).concat(tail),
    starts: (cached?.starts.slice(0, kept) ?? []).concat(starts.map((position) => position + start)),
  }
}
