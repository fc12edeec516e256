import type { ImageBytes } from '../client/files.ts'
import { isBodyTooLarge } from '../client/responseBody.ts'
import { onHostReached } from '../connections/onHostReached.ts'
import { ImageBlobStore, type ImageBlobRecord, type ObjectUrls } from './imageBlobStore.ts'
import {
  imageKeyForLocalPath,
  imageKeyForRef,
  imageRefRequestPath,
  localImageRequestPath,
  mayImageChange,
} from './imageKeys.ts'
import { ImageLatches } from './imageLatches.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'

/**
 * From most to least urgent: enlarged by the user, on screen, likely to be shown next, and everything else.
 */
export type ImagePriority = 'focus' | 'foreground' | 'prefetch' | 'background'
export type StoredImagePriority = Exclude<ImagePriority, 'focus'>

/** The current state of an image. Views get the same object until something changes. */
export interface ImageResolution {
  readonly key: string
  /** Empty while no image is available. */
  readonly url: string
  readonly isLoading: boolean
}

export interface ImageResolutionCacheOptions extends ObjectUrls {
  /** `requestPath` is a path of the host's API. */
  fetchBytes: (requestPath: string, signal: AbortSignal) => Promise<ImageBytes>
  maxEntries?: number
  maxBytes?: number
  /** How long an image isn't requested again after it failed or was evicted. */
  retryWindowMs?: number
  maxConcurrentFetches?: number
}

interface ImageEntry {
  readonly requestPath: string
  priority: StoredImagePriority
  /** The position of the image's row in the conversation. */
  rank: number
  status: 'queued' | 'pending' | 'ready' | 'failed' | 'oversized'
  snapshot: ImageResolution
  load?: AbortController
  /** The displayed image. It is kept while the file is read again. */
  record?: ImageBlobRecord
  readAt?: number
  retryTimer?: ReturnType<typeof setTimeout>
}

const urgency: Record<StoredImagePriority, number> = { background: 0, prefetch: 1, foreground: 2 }

/**
 * Additional concurrent requests for the image that the user enlarges, so that it doesn't wait for others.
 */
const EXTRA_FOCUS_FETCHES = 2
const MAX_EMPTY_SNAPSHOTS = 256
/**
 * An image file isn't read again within this time. Scrolling mounts the same rows again and again, and
 * consecutive answers often refer to the same file.
 */
const FRESH_MS = 3000

/**
 * Turns images of one host into object URLs. Views request an image and subscribe to its key. A URL can be
 * evicted at any time to make room; subscribers are notified and request the image again.
 */
export class ImageResolutionCache {
  readonly #fetchBytes: ImageResolutionCacheOptions['fetchBytes']
  readonly #blobs: ImageBlobStore
  readonly #latches: ImageLatches
  readonly #maxEntries: number
  readonly #maxBytes: number
  readonly #retryWindowMs: number
  readonly #maxConcurrentFetches: number
  /** Sorted from least to most recently used. */
  readonly #entries = new Map<string, ImageEntry>()
  readonly #listeners = new Map<string, Set<() => void>>()
  readonly #onScreen = new KeyCounts()
  readonly #inFocus = new KeyCounts()
  readonly #emptySnapshots = new Map<string, ImageResolution>()
  readonly #loads = new Set<AbortController>()
  readonly #stopListening: () => void
  #isDisposed = false

  constructor(options: ImageResolutionCacheOptions) {
    this.#fetchBytes = options.fetchBytes
    this.#blobs = new ImageBlobStore(options)
    this.#maxEntries = options.maxEntries ?? 64
    this.#maxBytes = options.maxBytes ?? 64 * 1024 * 1024
    this.#retryWindowMs = options.retryWindowMs ?? 15_000
    this.#maxConcurrentFetches = options.maxConcurrentFetches ?? 4
    this.#latches = new ImageLatches(this.#retryWindowMs, Math.max(this.#maxEntries, 8), (key) =>
      this.#notify(key),
    )
    this.#stopListening = onHostReached(() => this.#loadLostAgain())
  }

  imageRefUrl(ref: ToolImageRef, variant?: string): string {
    return this.imageRefResolution(ref, 'foreground', variant).url
  }

  localImageUrl(path: string, variant?: string): string {
    return this.localImageResolution(path, 'foreground', variant).url
  }

  /**
   * Requests the image. `rank` is the position of its row in the conversation; images in later rows are
   * loaded first.
   */
  imageRefResolution(
    ref: ToolImageRef,
    priority: ImagePriority = 'foreground',
    variant?: string,
    rank?: number,
  ): ImageResolution {
    return this.#request(imageKeyForRef(ref, variant), imageRefRequestPath(ref, variant), priority, rank)
  }

  localImageResolution(
    path: string,
    priority: ImagePriority = 'foreground',
    variant?: string,
    rank?: number,
  ): ImageResolution {
    return this.#request(
      imageKeyForLocalPath(path, variant),
      localImageRequestPath(path, variant),
      priority,
      rank,
    )
  }

  /** Returns the current state of an image without loading it. */
  resolutionForImageKey(key: string): ImageResolution {
    return this.#entries.get(key)?.snapshot ?? this.#emptySnapshot(key)
  }

  /** Subscribes to changes of an image. Foreground subscriptions keep it in the cache while there is room. */
  subscribeImageKey(key: string, listener: () => void, priority: ImagePriority = 'foreground'): () => void {
    if (this.#isDisposed) return () => undefined
    const isFocus = priority === 'focus'
    const isForeground = isFocus || priority === 'foreground'
    if (isForeground) {
      this.#onScreen.add(key)
      this.#raisePriority(key, 'foreground')
      this.#touch(key)
    }
    if (isFocus) this.#inFocus.add(key)
    if (isForeground) this.#readAgain(key)
    if (isFocus) this.#pump()
    // Wrap the listener, so that the same function can subscribe twice.
    const notify = () => listener()
    this.#listeners.set(key, (this.#listeners.get(key) ?? new Set()).add(notify))
    let isActive = true
    return () => {
      if (!isActive) return
      isActive = false
      if (isFocus) this.#inFocus.remove(key)
      if (isForeground) {
        this.#onScreen.remove(key)
        const entry = this.#entries.get(key)
        if (entry && !this.#onScreen.has(key)) entry.priority = 'background'
      }
      const listeners = this.#listeners.get(key)
      listeners?.delete(notify)
      if (listeners?.size === 0) this.#listeners.delete(key)
    }
  }

  /**
   * Caches an image that this window has just uploaded, which saves fetching it. The upload can also be used
   * as its own preview variant.
   */
  async admitUploadedLocalImage(path: string, upload: ImageBytes, variant?: string): Promise<void> {
    const key = imageKeyForLocalPath(path, variant)
    const existing = this.#entries.get(key)
    if (this.#isDisposed || existing?.status === 'ready') return
    if (this.#loads.size >= this.#maxConcurrentFetches || upload.bytes.byteLength > this.#maxBytes) return
    if (existing) this.#remove(key, existing)
    this.#latches.clear(key)
    const entry = createEntry(key, localImageRequestPath(path, variant), 'foreground', undefined)
    this.#entries.set(key, entry)
    const load = this.#beginLoad(entry)
    this.#trim()
    await this.#load(key, entry, load, () => Promise.resolve(upload))
  }

  dispose(): void {
    this.#isDisposed = true
    this.#stopListening()
    this.#blobs.dispose()
    for (const load of this.#loads) load.abort()
    for (const [key, entry] of this.#entries) this.#remove(key, entry)
    this.#latches.clearAll()
    this.#listeners.clear()
    this.#onScreen.clear()
    this.#inFocus.clear()
    this.#emptySnapshots.clear()
  }

  #request(
    key: string,
    requestPath: string,
    asked: ImagePriority,
    rank: number | undefined,
  ): ImageResolution {
    if (this.#isDisposed) return this.#emptySnapshot(key)
    const priority = asked === 'focus' || this.#onScreen.has(key) ? 'foreground' : asked
    if (priority !== 'background') this.#touch(key)
    if (this.#latches.blocks(key, priority)) return this.#emptySnapshot(key)
    this.#latches.clear(key)
    const entry = this.#entries.get(key)
    if (entry) {
      this.#raisePriority(key, priority)
      if (rank !== undefined) entry.rank = rank
      return entry.snapshot
    }
    if (!this.#hasRoomFor(priority)) return this.#emptySnapshot(key)
    this.#entries.set(key, createEntry(key, requestPath, priority, rank))
    this.#trim()
    this.#pump()
    this.#trim()
    return this.resolutionForImageKey(key)
  }

  /** Whether a new image may be added. Images on screen are always accepted; others must not evict them. */
  #hasRoomFor(priority: StoredImagePriority): boolean {
    const isFull = this.#entries.size >= this.#maxEntries || this.#blobs.totalBytes >= this.#maxBytes
    if (!isFull || priority === 'foreground') return true
    const next = this.#nextToEvict()
    return priority === 'prefetch' && next !== undefined && next[1].priority !== 'foreground'
  }

  #pump(): void {
    for (;;) {
      const next = this.#nextToLoad()
      if (!next) return
      const [key, entry] = next
      const limit = this.#maxConcurrentFetches + (this.#inFocus.has(key) ? EXTRA_FOCUS_FETCHES : 0)
      if (this.#loads.size >= limit) return
      const load = this.#beginLoad(entry)
      void this.#load(key, entry, load, () => this.#fetchBytes(entry.requestPath, load.signal))
    }
  }

  /** Reads a file again when a view starts to show it, since it may have changed. */
  #readAgain(key: string): void {
    const entry = this.#entries.get(key)
    if (entry?.status !== 'ready' || !mayImageChange(entry.requestPath)) return
    clearTimeout(entry.retryTimer)
    const untilStale = entry.readAt! + FRESH_MS - Date.now()
    if (untilStale > 0) {
      // The agent may write the file again while the cached image still counts as fresh. So read it once more
      // when that time is over, but only once, however many views show the image.
      entry.retryTimer = setTimeout(() => {
        if (this.#onScreen.has(key)) this.#readAgain(key)
      }, untilStale)
      return
    }
    entry.status = 'queued'
    this.#pump()
  }

  /** Call after a lost connection: requests from before may hang for a minute, or have failed already. */
  #loadLostAgain(): void {
    for (const [key, entry] of Array.from(this.#entries)) {
      if (entry.status !== 'failed' && entry.status !== 'pending') continue
      if (entry.record) {
        // The displayed image is only being read again. Keep it, but let the request hold up no others.
        entry.load?.abort()
        entry.status = 'queued'
        continue
      }
      this.#remove(key, entry)
      this.#notify(key)
    }
  }

  #nextToLoad(): [string, ImageEntry] | undefined {
    let best: [string, ImageEntry] | undefined
    for (const candidate of this.#entries) {
      const [key, entry] = candidate
      if (entry.status !== 'queued') continue
      // If several enlarged images are waiting, load the latest.
      if (this.#inFocus.has(key)) best = candidate
      else if (!best || (!this.#inFocus.has(best[0]) && isMoreUrgent(entry, best[1]))) best = candidate
    }
    return best
  }

  #beginLoad(entry: ImageEntry): AbortController {
    const load = new AbortController()
    this.#loads.add(load)
    entry.load = load
    entry.status = 'pending'
    return load
  }

  /** Loads an image and stores the result in the cache. Never rejects. */
  async #load(
    key: string,
    entry: ImageEntry,
    load: AbortController,
    fetchBytes: () => Promise<ImageBytes>,
  ): Promise<void> {
    const isWanted = () => this.#entries.get(key) === entry && !load.signal.aborted
    try {
      const { bytes, contentType } = await fetchBytes()
      if (!isWanted()) return
      if (bytes.byteLength > this.#maxBytes) return this.#settle(key, entry, 'oversized')
      await this.#blobs.admit(bytes, contentType, isWanted, (record) => this.#publish(key, entry, record))
    } catch (error) {
      if (!isWanted()) return
      if (isBodyTooLarge(error)) this.#settle(key, entry, 'oversized')
      else this.#fail(key, entry)
    } finally {
      this.#loads.delete(load)
      this.#pump()
    }
  }

  #publish(key: string, entry: ImageEntry, record: ImageBlobRecord): void {
    const previous = entry.record
    entry.record = record
    entry.readAt = Date.now()
    entry.status = 'ready'
    entry.snapshot = { key, url: record.url, isLoading: false }
    if (previous) this.#blobs.release(previous)
    if (entry.priority === 'prefetch') {
      this.#touch(key)
      this.#trim(key)
    }
    if (entry.priority !== 'foreground' && this.#blobs.totalBytes > this.#maxBytes) {
      this.#remove(key, entry)
      this.#latches.set(key, 'background')
      return this.#notify(key)
    }
    this.#touch(key)
    this.#trim()
    if (this.#entries.get(key) === entry) this.#notify(key)
  }

  #fail(key: string, entry: ImageEntry): void {
    if (entry.record) {
      // The file or its host is no longer available. Keep showing the last version.
      entry.status = 'ready'
      entry.readAt = Date.now()
      return
    }
    this.#settle(key, entry, 'failed')
    entry.retryTimer = setTimeout(() => {
      if (this.#entries.get(key) !== entry) return
      this.#remove(key, entry)
      this.#notify(key)
    }, this.#retryWindowMs)
  }

  #settle(key: string, entry: ImageEntry, status: 'failed' | 'oversized'): void {
    entry.status = status
    entry.snapshot = { key, url: '', isLoading: false }
    if (entry.record) this.#blobs.release(entry.record)
    delete entry.record
    this.#notify(key)
  }

  /**
   * Evicts images until the limits are met. With `newcomer`, stops before evicting that image or one on
   * screen.
   */
  #trim(newcomer?: string): void {
    while (this.#entries.size > this.#maxEntries || this.#blobs.totalBytes > this.#maxBytes) {
      const next = this.#nextToEvict()
      if (!next) return
      const [key, entry] = next
      if (newcomer !== undefined && (key === newcomer || entry.priority === 'foreground')) return
      this.#evict(key, entry)
    }
  }

  #nextToEvict(): [string, ImageEntry] | undefined {
    let onScreen: [string, ImageEntry] | undefined
    for (const candidate of this.#entries) {
      const [, { status, priority }] = candidate
      // Keep entries of oversized images, or they would be fetched again.
      if (status === 'oversized') continue
      if (priority !== 'foreground') return candidate
      onScreen ??= candidate
    }
    return onScreen
  }

  #evict(key: string, entry: ImageEntry): void {
    const { status, priority } = entry
    this.#remove(key, entry)
    if (status === 'failed') this.#latches.set(key, 'foreground')
    // The views that still need this image are notified of its eviction and request it again. Block that for
    // a while, because loading it now would immediately evict another image.
    else if (status === 'ready' || this.#listeners.has(key)) this.#latches.set(key, priority)
    this.#notify(key)
  }

  #remove(key: string, entry: ImageEntry): void {
    this.#entries.delete(key)
    entry.load?.abort()
    clearTimeout(entry.retryTimer)
    if (entry.record) this.#blobs.release(entry.record)
  }

  #raisePriority(key: string, priority: StoredImagePriority): void {
    const entry = this.#entries.get(key)
    if (entry && urgency[priority] > urgency[entry.priority]) entry.priority = priority
  }

  #touch(key: string): void {
    const entry = this.#entries.get(key)
    if (!entry) return
    this.#entries.delete(key)
    this.#entries.set(key, entry)
  }

  #emptySnapshot(key: string): ImageResolution {
    const known = this.#emptySnapshots.get(key)
    if (known) return known
    const snapshot = { key, url: '', isLoading: false }
    this.#emptySnapshots.set(key, snapshot)
    for (const oldest of this.#emptySnapshots.keys()) {
      if (this.#emptySnapshots.size <= MAX_EMPTY_SNAPSHOTS) break
      this.#emptySnapshots.delete(oldest)
    }
    return snapshot
  }

  #notify(key: string): void {
    for (const listener of Array.from(this.#listeners.get(key) ?? [])) {
      try {
        listener()
      } catch {
        // A failing listener must not keep the others from being notified.
      }
    }
  }
}

/** Counts how many views use each image. */
class KeyCounts {
  readonly #counts = new Map<string, number>()

  has(key: string): boolean {
    return this.#counts.has(key)
  }

  add(key: string): void {
    this.#counts.set(key, (this.#counts.get(key) ?? 0) + 1)
  }

  remove(key: string): void {
    const count = (this.#counts.get(key) ?? 1) - 1
    if (count > 0) this.#counts.set(key, count)
    else this.#counts.delete(key)
  }

  clear(): void {
    this.#counts.clear()
  }
}

function createEntry(key: string, requestPath: string, priority: StoredImagePriority, rank = -1): ImageEntry {
  return { requestPath, priority, rank, status: 'queued', snapshot: { key, url: '', isLoading: true } }
}

function isMoreUrgent(entry: ImageEntry, than: ImageEntry): boolean {
  const difference = urgency[entry.priority] - urgency[than.priority]
  return difference > 0 || (difference === 0 && entry.rank > than.rank)
}
