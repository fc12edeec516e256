/*
 * Reads the size of a WebP image from its first chunk, whose layout depends on whether it is
 * `VP8X`, `VP8L` or `VP8 `. Only a `VP8X` header with the EXIF flag leads to a walk through the
 * chunks, which can end in a request for more bytes.
 */
import { readBytes, type ByteReader } from './byteReader.ts'
import {
  needMore,
  orient,
  settled,
  validDimensions,
  type DimensionsResult,
  type ImageDimensions,
} from './dimensions.ts'
import { exifOrientation } from './exifOrientation.ts'

const EXIF_FLAG = 8
const MAX_CHUNK_LENGTH = 2 ** 31 - 1

export function webpDimensions(bytes: Uint8Array, hasMore: boolean): DimensionsResult {
  const data = readBytes(bytes)
  // The furthest fields read below, at offsets 27 and 28, both end with byte 29, so 30 bytes cover
  // them all.
  if (data.length < 30 || !data.has(0, 'RIFF') || !data.has(8, 'WEBP')) return settled()
  if (data.has(12, 'VP8X')) {
    const size = validDimensions(1 + data.u24le(24), 1 + data.u24le(27))
    return data.u8(20) & EXIF_FLAG ? orientedSize(data, size, hasMore) : settled(size)
  }
  if (data.has(12, 'VP8L')) {
    const [b0, b1, b2, b3] = [data.u8(21), data.u8(22), data.u8(23), data.u8(24)]
    // Width and height are stored minus one, in 14 bits each and across byte borders. With b0 =
    // 143 and b1 = 2, the width is 1 + 143 + 512 = 656.
    const width = 1 + b0 + ((b1 & 63) << 8)
    const height = 1 + ((b1 & 192) >> 6) + (b2 << 2) + ((b3 & 15) << 10)
    return settled(validDimensions(width, height))
  }
  if (data.has(12, 'VP8 ') && data.has(23, '\x9d\x01\x2a')) {
    return settled(validDimensions(data.u16(26, true) & 16_383, data.u16(28, true) & 16_383))
  }
  return settled()
}

/** Returns the size as displayed. For this, it looks for the orientation in a chunk after the image data. */
function orientedSize(
  data: ByteReader,
  size: ImageDimensions | undefined,
  hasMore: boolean,
): DimensionsResult {
  const cutShort = hasMore ? needMore(size) : settled(size)
  for (let chunk = 12; chunk + 8 <= data.length;) {
    const length = data.u32(chunk + 4, true)
    if (length > MAX_CHUNK_LENGTH) return settled(size)
    // Chunks are padded to an even length: one with 5 bytes of data takes 8 + 5 + 1 = 14 bytes.
    const next = chunk + 8 + length + (length % 2)
    if (data.has(chunk, 'EXIF')) {
      const orientation = exifOrientation(data.from(chunk + 8, length))
      // More bytes are only worth asking for if this chunk is cut off, no orientation was found in
      // the part at hand, and there is more to come.
      return orientation || next <= data.length || !hasMore
        ? settled(orient(size, orientation))
        : needMore(size)
    }
    chunk = next
  }
  return cutShort
}
