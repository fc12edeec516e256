import { isImageFile } from '../../../runtime/values/fileTypes.ts'
import { normalizeAttachmentPathKey } from '../../../contracts/images/refs.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../items/types.ts'
import { firstChangedIndex, isSameSeen, seenItems, type SeenItems } from './firstChangedIndex.ts'
import { itemPayloadOfType } from './itemPayload.ts'
import { createProjectionCache } from './projectionCache.ts'

const cache = createProjectionCache<{ seen: SeenItems; paths: ReadonlySet<string> }>()
const noPaths: ReadonlySet<string> = new Set()

/**
 * Returns the paths of images that the user has attached. When a tool reads one of them, the conversation
 * doesn't show the image again. The set keeps its identity until its paths change.
 */
export function selectUserAttachmentImagePaths(
  state: ThreadRuntimeState,
  threadId: string,
): ReadonlySet<string> {
  const seen = seenItems(state, threadId)
  if (seen.ids.length === 0) return noPaths
  const cached = cache.get(threadId)
  if (cached && isSameSeen(cached.seen, seen)) return cached.paths

  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const start = firstChangedIndex(threadId, cached?.seen, seen)
  const known = start > 0 && cached ? cached.paths : noPaths
  const found = new Set(known)
  for (let index = start; index < seen.ids.length; index++) {
    const item = items[seen.ids[index]!]
    if (item) collectUserAttachmentImagePaths(found, item)
  }
  const held = cached?.paths ?? noPaths
  const paths = found.size === held.size && [...found].every((path) => held.has(path)) ? held : found
  cache.set(threadId, { seen, paths })
  return paths
}

/** Adds the images of a user message. Returns whether any of them was new. */
export function collectUserAttachmentImagePaths(paths: Set<string>, item: RuntimeItem): boolean {
  const payload = item.parentItemId ? undefined : itemPayloadOfType(item, 'user_message')
  const before = paths.size
  for (const part of payload?.content ?? []) {
    const isImage =
      part.kind === 'image' ||
      (part.kind === 'file' && part.source === 'attachment' && isImageFile(part.path, part.mimeType))
    const key = isImage && part.path && normalizeAttachmentPathKey(part.path)
    if (key) paths.add(key)
  }
  return paths.size > before
}
