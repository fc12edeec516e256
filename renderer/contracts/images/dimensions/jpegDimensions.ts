/*
 * Walks a JPEG's segments from marker to marker until it knows both the size and the orientation,
 * which stand in separate segments, or reaches the compressed image data. If the bytes run out
 * first, it asks for more and hands over what it has found so far.
 */
import { readBytes } from './byteReader.ts'
import {
  needMore,
  orient,
  settled,
  validDimensions,
  type DimensionsResult,
  type ImageDimensions,
} from './dimensions.ts'
import { exifOrientation } from './exifOrientation.ts'

const START_OF_SCAN = 0xda
const END_OF_IMAGE = 0xd9
const APP1 = 0xe1
/** 0xc4, 0xc8 and 0xcc are in the range of the frame markers but have other meanings. */
const isFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
const hasNoLength = (marker: number) => marker <= 1 || (marker >= 0xd0 && marker <= 0xd8)

export function jpegDimensions(bytes: Uint8Array, hasMore: boolean): DimensionsResult {
  const data = readBytes(bytes)
  if (data.length < 4 || data.u16(0) !== 0xffd8) return settled()
  let size: ImageDimensions | undefined
  let orientation: number | undefined

  let offset = 2
  while (offset < data.length) {
    while (offset < data.length && data.u8(offset) !== 0xff) offset++
    // Extra 0xff bytes may fill the space before a marker, so the marker is the first byte that
    // differs.
    while (offset < data.length && data.u8(offset) === 0xff) offset++
    if (offset >= data.length) break
    const marker = data.u8(offset++)
    if (hasNoLength(marker)) continue
    if (marker === START_OF_SCAN || marker === END_OF_IMAGE) return settled(orient(size, orientation))
    if (offset + 2 > data.length) break
    // The length includes its own two bytes, so a value below 2 means damaged data and ends the
    // walk.
    const length = data.u16(offset)
    if (length < 2) return settled(orient(size, orientation))
    const isComplete = offset + length <= data.length

    if (marker === APP1 && data.has(offset + 2, 'Exif\0\0')) {
      orientation ??= exifOrientation(data.from(offset + 2, length - 2))
      // The orientation may lie in the part of the segment that was cut off.
      if (!orientation && !isComplete && hasMore) return needMore(size)
    } else if (isFrame(marker) && offset + 7 <= data.length) {
      // The frame's height comes before its width. Both can be read even if the rest of the
      // segment was cut off.
      size ??= validDimensions(data.u16(offset + 5), data.u16(offset + 3))
    }
    if (size && orientation) return settled(orient(size, orientation))
    if (!isComplete) break
    offset += length
  }
  const known = orient(size, orientation)
  return hasMore ? needMore(known) : settled(known)
}
