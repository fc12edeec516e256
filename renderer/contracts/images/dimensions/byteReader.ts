export type ByteReader = {
  length: number
  u8: (offset: number) => number
  u16: (offset: number, littleEndian?: boolean) => number
  u24le: (offset: number) => number
  u32: (offset: number, littleEndian?: boolean) => number
  /** Whether the bytes at this position are these characters. */
  has: (offset: number, text: string) => boolean
  from: (offset: number, length?: number) => Uint8Array
}

/** Bytes after the end are read as zero. Callers check the length where that matters. */
export function readBytes(bytes: Uint8Array): ByteReader {
  const u8 = (offset: number) => bytes[offset] ?? 0
  const u16 = (offset: number, littleEndian = false) =>
    littleEndian ? u8(offset) | (u8(offset + 1) << 8) : (u8(offset) << 8) | u8(offset + 1)
  return {
    length: bytes.length,
    u8,
    u16,
    u24le: (offset) => u16(offset, true) | (u8(offset + 2) << 16),
    u32: (offset, littleEndian = false) => {
      const [high, low] = littleEndian ? [offset + 2, offset] : [offset, offset + 2]
      return u16(high, littleEndian) * 65_536 + u16(low, littleEndian)
    },
    has: (offset, text) => text.split('').every((char, index) => u8(offset + index) === char.charCodeAt(0)),
    from: (offset, length = bytes.length) => bytes.subarray(offset, offset + length),
  }
}
