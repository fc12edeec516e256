import { MAX_PREVIEW_MESSAGE_BYTES } from '../../../contracts/wire/devicePreview.ts'

const LENGTH_BYTES = 4

/** Called with each part of a record as it arrives. A record is a tagged piece of the video stream. */
type TakePart = (tag: number, part: Uint8Array, isLast: boolean) => void

/** Parses the records in a video stream, independent of how they are split into messages. */
export class DevicePreviewEnvelopeReader {
  readonly #take: TakePart | undefined
  #length = 0
  #lengthBytes = 0
  #owed = 0
  /** The current record's tag, or 0 until it has been read. */
  #tag = 0

  /** Without a callback, the reader only validates the stream. */
  constructor(take?: TakePart) {
    this.#take = take
  }

  /** Throws if the bytes aren't a valid stream of records. */
  push(bytes: Uint8Array): void {
    let at = 0
    while (at < bytes.length) {
      if (this.#owed === 0) {
        this.#readLengthByte(bytes[at]!)
        at += 1
        continue
      }
      if (this.#tag === 0) {
        const tag = bytes[at]!
        if (tag < 1 || tag > 4) throw new Error('Unsupported device-preview envelope.')
        this.#tag = tag
        this.#owed -= 1
        at += 1
      }
      const part = bytes.subarray(at, at + this.#owed)
      at += part.length
      this.#owed -= part.length
      this.#take?.(this.#tag, part, this.#owed === 0)
    }
  }

  #readLengthByte(byte: number): void {
    this.#length = this.#length * 256 + byte
    this.#lengthBytes += 1
    if (this.#lengthBytes < LENGTH_BYTES) return
    if (this.#length < 1 || this.#length > MAX_PREVIEW_MESSAGE_BYTES) {
      throw new Error('Device-preview envelope exceeds its budget.')
    }
    this.#owed = this.#length
    this.#length = this.#lengthBytes = this.#tag = 0
  }
}
