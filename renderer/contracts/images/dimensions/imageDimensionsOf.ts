import { readBytes } from './byteReader.ts'
import { settled, validDimensions, type DimensionsResult, type ImageDimensions } from './dimensions.ts'
import { jpegDimensions } from './jpegDimensions.ts'
import { pngDimensions } from './pngDimensions.ts'
import { svgDimensions } from './svgDimensions.ts'
import { webpDimensions } from './webpDimensions.ts'

type Format = {
  /** Number of bytes in which most files of this format contain the image's size. */
  firstBytes: number
  read: (bytes: Uint8Array, hasMore: boolean) => DimensionsResult
}

const formats: Readonly<Record<string, Format>> = {
  'image/gif': { firstBytes: 16, read: gifDimensions },
  'image/webp': { firstBytes: 32, read: webpDimensions },
  'image/png': { firstBytes: 1024, read: pngDimensions },
  'image/jpeg': { firstBytes: 4096, read: jpegDimensions },
}
const LAST_TRY_BYTES = 32_768

/**
 * Returns the size of an image that is given as text, such as a data URL. Decodes only the first bytes. This
 * is so fast that a timeline row can have its final height before the image has loaded.
 */
export function imageDimensionsOf(
  text: string,
  { kind, mime }: { kind: string; mime: string },
): ImageDimensions | undefined {
  if (mime === 'image/svg+xml') return svgDimensions(svgText(text, kind))
  const format = formats[mime]
  const start = kind === 'base64' ? 0 : base64Start(text)
  if (!format || start === undefined) return undefined

  const first = decodeFrom(text, start, format.firstBytes)
  const result = format.read(first.bytes, first.hasMore)
  if (result.state === 'settled') return result.dimensions
  const last = format.read(decodeFrom(text, start, LAST_TRY_BYTES).bytes, false)
  return (last.state === 'settled' ? last.dimensions : last.fallback) ?? result.fallback
}

function gifDimensions(bytes: Uint8Array): DimensionsResult {
  const data = readBytes(bytes)
  return settled(validDimensions(data.u16(6, true), data.u16(8, true)))
}

/** Returns where the content of a data URL starts, or undefined if it isn't base64. */
function base64Start(text: string): number | undefined {
  const comma = text.indexOf(',')
  return comma >= 0 && /;base64/i.test(text.slice(0, comma)) ? comma + 1 : undefined
}

function decodeFrom(text: string, start: number, byteCount: number): { bytes: Uint8Array; hasMore: boolean } {
  const end = start + Math.ceil(byteCount / 3) * 4
  const encoded = text.slice(start, end).replaceAll('-', '+').replaceAll('_', '/')
  try {
    const bytes = Uint8Array.from(atob(encoded), (char) => char.charCodeAt(0))
    return { bytes, hasMore: end < text.length }
  } catch {
    // The text isn't base64. There is no size, and the image itself will fail to load.
    return { bytes: new Uint8Array(), hasMore: false }
  }
}

function svgText(text: string, kind: string): string {
  if (kind === 'rawSvg') return text
  const start = kind === 'base64' ? 0 : base64Start(text)
  if (start !== undefined) return new TextDecoder().decode(decodeFrom(text, start, LAST_TRY_BYTES).bytes)
  try {
    return decodeURIComponent(text.slice(text.indexOf(',') + 1))
  } catch {
    return text
  }
}
