export interface ImageBlobRecord {
  readonly blob: Blob
  readonly url: string
  readonly bucket: string
  /** The number of identical images that share this data. */
  owners: number
  /** The number of running comparisons that read this data. */
  readPins: number
}

export interface ObjectUrls {
  createObjectUrl: (blob: Blob) => string
  revokeObjectUrl: (url: string) => void
}

/** Stores image data behind object URLs. Identical images share one URL. */
export class ImageBlobStore {
  readonly #urls: ObjectUrls
  /** The stored images by type and size, since only images of the same bucket can be identical. */
  readonly #buckets = new Map<string, Set<ImageBlobRecord>>()
  #chargedBytes = 0
  #lastAdmission: Promise<void> = Promise.resolve()
  #isDisposed = false

  constructor(urls: ObjectUrls) {
    this.#urls = urls
  }

  get totalBytes(): number {
    return this.#chargedBytes
  }

  /**
   * Stores an image and calls `onReady` with the record, which the caller has to `release` later. Images are
   * stored one after another, because identical ones share their data, and two concurrent calls wouldn't find
   * each other's. If `isWanted` returns false when it is an image's turn, the image isn't stored.
   */
  admit(
    bytes: Uint8Array<ArrayBuffer>,
    contentType: string,
    isWanted: () => boolean,
    onReady: (record: ImageBlobRecord) => void,
  ): Promise<void> {
    const admission = this.#lastAdmission.then(() => this.#store(bytes, contentType, isWanted, onReady))
    this.#lastAdmission = admission.catch(() => undefined)
    return admission
  }

  release(record: ImageBlobRecord): void {
    if (record.owners === 0 || --record.owners > 0) return
    const bucket = this.#buckets.get(record.bucket)
    bucket?.delete(record)
    if (bucket?.size === 0) this.#buckets.delete(record.bucket)
    try {
      this.#urls.revokeObjectUrl(record.url)
    } catch {
      // The image is no longer shown, so a failure doesn't matter.
    }
    this.#dischargeUnused(record)
  }

  /** Stops accepting images. Stored ones are kept until their owners release them. */
  dispose(): void {
    this.#isDisposed = true
  }

  async #store(
    bytes: Uint8Array<ArrayBuffer>,
    contentType: string,
    isWanted: () => boolean,
    onReady: (record: ImageBlobRecord) => void,
  ): Promise<void> {
    const isValid = () => !this.#isDisposed && isWanted()
    if (!isValid()) return
    // Normalize the type like the `Blob` constructor does, so that identical images share a bucket.
    const type = /[^ -~]/.test(contentType) ? '' : contentType.toLowerCase()
    const bucketKey = `${bytes.byteLength} ${type}`
    for (const record of this.#buckets.get(bucketKey) ?? []) {
      const isSame = await this.#isSame(bytes, record, isValid)
      if (!isValid()) return
      if (!isSame || record.owners === 0) continue
      record.owners++
      return onReady(record)
    }
    const blob = new Blob([bytes], { type })
    const url = this.#urls.createObjectUrl(blob)
    const record = { blob, url, bucket: bucketKey, owners: 1, readPins: 0 }
    this.#buckets.set(bucketKey, (this.#buckets.get(bucketKey) ?? new Set()).add(record))
    this.#chargedBytes += blob.size
    onReady(record)
  }

  async #isSame(bytes: Uint8Array, record: ImageBlobRecord, isValid: () => boolean): Promise<boolean> {
    record.readPins++
    try {
      return await blobBytesEqual(bytes, record.blob, isValid)
    } finally {
      record.readPins--
      this.#dischargeUnused(record)
    }
  }

  #dischargeUnused(record: ImageBlobRecord): void {
    if (record.owners === 0 && record.readPins === 0) this.#chargedBytes -= record.blob.size
  }
}

const CHUNK_BYTES = 256 * 1024

/** Compares the image data in chunks, so that a large image doesn't block the page. */
async function blobBytesEqual(bytes: Uint8Array, blob: Blob, isValid: () => boolean): Promise<boolean> {
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
    const own = bytes.subarray(start, start + CHUNK_BYTES)
    const chunk = new Uint8Array(await blob.slice(start, start + CHUNK_BYTES).arrayBuffer())
    if (!isValid() || chunk.length !== own.length) return false
    for (let index = 0; index < own.length; index++) if (own[index] !== chunk[index]) return false
  }
  return true
}
