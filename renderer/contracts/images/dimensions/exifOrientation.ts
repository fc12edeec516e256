/*
 * Finds the orientation in a block of EXIF data by checking its byte order and signature, then
 * walking the 12-byte entries of the first directory.
 */
import { readBytes } from './byteReader.ts'

const ORIENTATION_TAG = 274
const EXIF_HEADER = 'Exif\0\0'

/**
 * Returns how a photo must be rotated or mirrored to be upright, as the EXIF standard's number from 1 to 8.
 */
export function exifOrientation(bytes: Uint8Array): number | undefined {
  // Offsets inside the data count from the byte order mark, so a leading header must be cut off
  // first.
  const data = readBytes(readBytes(bytes).has(0, EXIF_HEADER) ? bytes.subarray(EXIF_HEADER.length) : bytes)
  const littleEndian = data.has(0, 'II')
  if (data.length < 8 || (!littleEndian && !data.has(0, 'MM')) || data.u16(2, littleEndian) !== 42) {
    return undefined
  }
  const directory = data.u32(4, littleEndian)
  if (directory < 8 || directory + 2 > data.length) return undefined
  const count = data.u16(directory, littleEndian)
  for (
    let entry = directory + 2, index = 0;
    index < count && entry + 12 <= data.length;
    entry += 12, index++
  ) {
    if (data.u16(entry, littleEndian) !== ORIENTATION_TAG) continue
    if (data.u32(entry + 4, littleEndian) !== 1) return undefined
    const type = data.u16(entry + 2, littleEndian)
    // A 16-bit value fills the first half of its 4-byte field; read as 32 bits, a big-endian 6
    // would become 393,216.
    const value =
      type === 3 ? data.u16(entry + 8, littleEndian) : type === 4 ? data.u32(entry + 8, littleEndian) : 0
    return value >= 1 && value <= 8 ? value : undefined
  }
  return undefined
}
