/*
 * Reads a PNG's size from its first chunk, then walks the chunks for an orientation that may swap
 * width and height. The walk ends at the image data; if the bytes run out before that, it asks for
 * more with the unrotated size as fallback.
 */
import { readBytes } from './byteReader.ts'
import { needMore, orient, settled, validDimensions, type DimensionsResult } from './dimensions.ts'
import { exifOrientation } from './exifOrientation.ts'

const MAX_CHUNK_LENGTH = 2 ** 31 - 1

export function pngDimensions(bytes: Uint8Array, hasMore: boolean): DimensionsResult {
  const data = readBytes(bytes)
  if (data.length < 24 || !data.has(0, '\x89PNG') || !data.has(12, 'IHDR')) return settled()
  const size = validDimensions(data.u32(16), data.u32(20))
  const cutShort = hasMore ? needMore(size) : settled(size)

  // Search all chunks before the image data, because any of them can contain the orientation.
  for (let chunk = 8; chunk + 8 <= data.length;) {
    const length = data.u32(chunk)
    if (data.has(chunk + 4, 'IDAT') || data.has(chunk + 4, 'IEND') || length > MAX_CHUNK_LENGTH) {
      return settled(size)
    }
    // The length covers just the chunk's data; its length field, type and checksum take another 12
    // bytes.
    const isComplete = chunk + 12 + length <= data.length
    if (data.has(chunk + 4, 'eXIf')) {
      const orientation = exifOrientation(data.from(chunk + 8, length))
      return orientation || isComplete || !hasMore ? settled(orient(size, orientation)) : needMore(size)
    }
    if (!isComplete) return cutShort
    chunk += 12 + length
  }
  return cutShort
}
