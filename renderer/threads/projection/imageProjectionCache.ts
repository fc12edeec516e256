/*
 * Keeps the images worked out for each thread, so that they can be reused while everything they
 * were derived from is unchanged. A write stores a copy under the thread's id along with its
 * inputs, and a read returns it only if all of these inputs still match. Reads and writes both
 * move a thread to the end of one shared map, and writes evict from its front when there are too
 * many threads or bytes. Item lists and image authorities are held weakly, so the cache alone
 * doesn't keep them in memory.
 */
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import type { RuntimeItem } from '../runtime/types.ts'
import type { DisplayImage } from './displayImages.ts'
import {
  copyFlag,
  copyList,
  copyNumber,
  copyPath,
  copyRecord,
  copyText,
  MAX_COPY_BYTES,
  NotPlainError,
  optional,
  type CopyBudget,
} from './plainCopy.ts'

/** All images of a thread, and which of them still have to come from its host. */
export type ImageProjection = {
  images: readonly DisplayImage[]
  pendingRemoteRefs: readonly ToolImageRef[]
  readyRemoteRefs: readonly ToolImageRef[]
  pendingRemotePaths: readonly string[]
  readyRemotePaths: readonly string[]
}

/** What the images were worked out under, besides the thread's items. */
export type ProjectionStamp = {
  structuralVersion: number
  remoteRevision: string
  locale: string
  /** Whatever resolves the thread's remote images. */
  imageAuthority?: object | null
}

type ItemRecord = Record<string, RuntimeItem>
type Entry = {
  stamp: Omit<ProjectionStamp, 'imageAuthority'>
  imageAuthority: WeakRef<object> | null
  resolverKey: string
  itemIds: WeakRef<readonly string[]>
  itemsById: WeakRef<ItemRecord>
  /** Very large ones aren't copied; they live as long as somebody shows them. */
  projection: ImageProjection | WeakRef<ImageProjection>
  /**
   * The amount added to `totalBytes` for this entry. `forgetImageProjection` subtracts the same
   * number, so it must not change while the entry is stored.
   */
  bytes: number
}

const MAX_THREADS = 32
const MAX_BYTES = 64 * 1024 * 1024

/** Least recently used first. */
const entries = new Map<string, Entry>()
let totalBytes = 0

export function readImageProjectionCache(
  threadId: string,
  itemIds: readonly string[],
  itemsById: ItemRecord,
  resolverKey: string,
  stamp: ProjectionStamp,
): ImageProjection | null {
  const entry = entries.get(threadId)
  // The item list and record are compared by identity, so an equal but newly built array is a
  // miss. Without an entry, the first comparison is already false, which makes the later accesses
  // to `entry` valid.
  const isCurrent =
    entry?.itemIds.deref() === itemIds &&
    entry.itemsById.deref() === itemsById &&
    entry.resolverKey === resolverKey &&
    entry.stamp.structuralVersion === stamp.structuralVersion &&
    entry.stamp.remoteRevision === stamp.remoteRevision &&
    entry.stamp.locale === stamp.locale &&
    (entry.imageAuthority?.deref() ?? null) === (stamp.imageAuthority ?? null) &&
    // An authority that is gone is not the same as none.
    (entry.imageAuthority === null) === (stamp.imageAuthority == null)
  if (!isCurrent) return null
  // A map keeps a key's original position when it is set again, so the key has to be deleted first
  // to move to the end.
  entries.delete(threadId)
  entries.set(threadId, entry)
  // A very large projection may have been collected by now. That is a miss, although the rest of
  // the entry matched.
  return entry.projection instanceof WeakRef ? (entry.projection.deref() ?? null) : entry.projection
}

/** Answers what the caller should go on with: the frozen copy that was stored, or its own projection. */
export function writeImageProjectionCache(
  threadId: string,
  itemIds: readonly string[],
  itemsById: ItemRecord,
  resolverKey: string,
  stamp: ProjectionStamp,
  projection: ImageProjection,
): ImageProjection {
  // Takes the old entry's bytes off the total before the new ones are added, and lets the new
  // entry go to the end of the map. It also means that no outdated entry remains if copying fails
  // below.
  forgetImageProjection(threadId)
  const { imageAuthority, ...plainStamp } = stamp
  // One budget runs through all the copies below, so its final count covers the stamp, the keys
  // and the projection together.
  const budget: CopyBudget = { bytes: 256, elements: 0, pathParts: 0 }
  let copy: ImageProjection
  let keyBytes: number
  let ownStamp: Entry['stamp']
  try {
    ownStamp = copyStamp(plainStamp, budget)
    copyText(threadId, budget)
    copyText(resolverKey, budget)
    // Noted before the projection is copied, because an entry that holds its projection weakly is
    // charged only for its stamp and keys.
    keyBytes = budget.bytes
    // It has the fields of its original, and only frozen ones.
    copy = copyProjection(projection, budget) as unknown as ImageProjection
  } catch (error) {
    // A projection that can't be copied as plain data still works for the caller. It just isn't
    // cached.
    if (error instanceof NotPlainError) return projection
    throw error
  }
  const isTooLarge = budget.bytes > MAX_COPY_BYTES
  const entry: Entry = {
    stamp: ownStamp,
    imageAuthority: imageAuthority ? new WeakRef(imageAuthority) : null,
    resolverKey,
    itemIds: new WeakRef(itemIds),
    itemsById: new WeakRef(itemsById),
    projection: isTooLarge ? new WeakRef(projection) : copy,
    bytes: isTooLarge ? keyBytes + 16 : budget.bytes,
  }
  entries.set(threadId, entry)
  totalBytes += entry.bytes
  // Removes entries from the front until both limits hold: a 33rd small thread evicts just the
  // least recently used one. Deleting the current key while iterating over a map is allowed.
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_THREADS && totalBytes <= MAX_BYTES) break
    forgetImageProjection(oldest)
  }
  return isTooLarge ? projection : copy
}

export function forgetImageProjection(threadId: string): void {
  totalBytes -= entries.get(threadId)?.bytes ?? 0
  entries.delete(threadId)
}

const copyStamp = copyRecord({
  structuralVersion: copyNumber,
  remoteRevision: copyText,
  locale: copyText,
})

/**
 * Defined before `copyImage` and `copyProjection`, which use it as soon as the module loads.
 */
const copyRef = copyRecord({
  threadId: copyText,
  itemId: copyText,
  mime: copyText,
  bytes: copyNumber,
  path: copyPath,
  width: optional(copyNumber),
  height: optional(copyNumber),
  preview: optional(copyText),
})

const copyImage = copyRecord({
  src: copyText,
  mime: copyText,
  extension: copyText,
  fileName: copyText,
  alt: copyText,
  width: optional(copyNumber),
  height: optional(copyNumber),
  preview: optional(copyText),
  remoteRef: optional(copyRef),
  pending: optional(copyFlag),
})

/**
 * The cast in `writeImageProjectionCache` hides a mismatch with `ImageProjection` from the type
 * checker, so a field added to that type has to be added here by hand.
 */
const copyProjection = copyRecord({
  images: copyList(copyImage),
  pendingRemoteRefs: copyList(copyRef),
  readyRemoteRefs: copyList(copyRef),
  pendingRemotePaths: copyList(copyText),
  readyRemotePaths: copyList(copyText),
})
