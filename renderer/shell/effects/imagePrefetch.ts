/*
 * Requests a thread's newest images in advance, at prefetch priority. A store subscription starts
 * a new selection whenever the thread's items change, and the selection goes to the image loader
 * of the host that owns the thread. Choosing the images is a separate pure function, which works
 * on item ids and records alone.
 */
import { imageReadinessFor } from '../../remote/clients/hostImages.ts'
import { getManagedImageReadiness } from '../../runtime/images/managedImageReadiness.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import { threadsById } from '../../state/selectors/records.ts'
import {
  type DisplayImageOptions,
  imageAttachmentToDisplayImage,
  toolItemDisplayImages,
} from '../../state/conversation/projection/displayImages.ts'
import { itemPayloadOfType } from '../../state/conversation/projection/itemPayload.ts'
import { selectUserAttachmentImagePaths } from '../../state/conversation/projection/userAttachmentPaths.ts'
import { isToolLikeItem } from '../../state/conversation/projection/itemPlaces.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

/**
 * Counts items of every kind, so a thread whose last 40 items hold no image prefetches nothing,
 * even if older ones do.
 */
const NEWEST_ITEMS = 40
const MAX_IMAGES = 4

/** Loads a thread's newest images before their rows need them. Returns a function that stops this. */
export function watchThreadImagePrefetch(threadId: string): () => void {
  // The subscription reports later changes only, so the items that are already there need this
  // first run.
  prefetch(useAppStore.getState(), threadId)
  return useAppStore.subscribe((state, before) => {
    // Compares just this thread's entries, because the subscription runs on every change of the
    // store, including those of other threads.
    const hasChanged =
      state.runtimeItemIdsByThread[threadId] !== before.runtimeItemIdsByThread[threadId] ||
      state.runtimeStructuralVersionByThread[threadId] !== before.runtimeStructuralVersionByThread[threadId]
    if (hasChanged) prefetch(state, threadId)
  })
}

function prefetch(state: AppState, threadId: string): void {
  const thread = threadsById(state.threads).get(threadId)
  if (!thread) return
  const { remoteServerId } = thread
  const readiness = remoteServerId ? imageReadinessFor(remoteServerId) : getManagedImageReadiness()?.readiness
  // Without a loader the images are skipped for now. The next change of the thread's items tries
  // again.
  if (!readiness) return
  const candidates = selectPrefetchImageRefs(
    state.runtimeItemIdsByThread[threadId] ?? [],
    state.runtimeItemsByIdByThread[threadId] ?? {},
    selectUserAttachmentImagePaths(state, threadId),
  )
  for (const { ref, rank } of candidates) readiness.requestRef(ref, 'prefetch', undefined, rank)
}

/** Returns the newest images first. `rank` is the position of the image's item in the thread. */
export function selectPrefetchImageRefs(
  itemIds: readonly string[],
  items: Readonly<Record<string, RuntimeItem>>,
  userAttachmentPaths: ReadonlySet<string>,
) {
  // With 100 items, `first` is 60, and an image in the sixth item of the slice (index 5) gets rank
  // 65. Adding `first` keeps the rank a position in the whole thread. A thread with fewer than 40
  // items starts at 0.
  const first = Math.max(0, itemIds.length - NEWEST_ITEMS)
  const options = { userAttachmentPaths, pendingAsPlaceholder: true }
  // Items run from old to new, so the last four images are the newest, and reversing puts the
  // newest of them in front. Cutting after `flatMap` makes the limit count images, not items: one
  // item with five images fills it alone. Images without a `remoteRef` are dropped before and take
  // no place.
  return itemIds
    .slice(first)
    .flatMap((itemId, index) =>
      imagesOf(items[itemId], options).flatMap((image) =>
        image?.remoteRef ? { ref: image.remoteRef, rank: first + index } : [],
      ),
    )
    .slice(-MAX_IMAGES)
    .reverse()
}

/**
 * Returns an empty URL for each image, because resolving the real one would load the image at once and with
 * the highest priority.
 */
const unresolved = () => ''

function imagesOf(item: RuntimeItem | undefined, options: DisplayImageOptions) {
  // An id may have no record in `items`, and items with a parent are left out.
  if (!item || item.parentItemId) return []
  if (isToolLikeItem(item)) return toolItemDisplayImages(item.payload, unresolved, options)
  // Items of other types have no such payload and yield an empty list.
  const content = itemPayloadOfType(item, 'assistant_message')?.content ?? []
  return content.map((part) =>
    part.kind === 'image' ? imageAttachmentToDisplayImage(part, unresolved, options) : null,
  )
}
