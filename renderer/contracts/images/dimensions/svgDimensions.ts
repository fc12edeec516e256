/*
 * Finds the size of an SVG by running regular expressions over its first `<svg>` tag, without
 * parsing the XML. Declared pixel lengths come first, and if just one is usable, the aspect ratio
 * of the `viewBox` supplies the other.
 */
import { validDimensions, type ImageDimensions } from './dimensions.ts'

/** Returns the size that the image declares in pixels, or else the size of its `viewBox`. */
export function svgDimensions(text: string): ImageDimensions | undefined {
  const tag = /<svg\b[^>]*>/i.exec(text)?.[0]
  if (!tag) return undefined
  const attribute = (name: string) =>
    new RegExp(`\\s${name}\\s*=\\s*["']\\s*([^"']*?)\\s*["']`, 'i').exec(tag)?.[1]
  const [, , boxWidth, boxHeight] = (attribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  const box = validDimensions(boxWidth ?? 0, boxHeight ?? 0)
  const [width, height] = [pixels(attribute('width')), pixels(attribute('height'))]
  if (width && height) return { width, height }
  // A width of 200 with the `viewBox` `0 0 100 50` gives a height of 200 * 50 / 100 = 100.
  if (width && box) return { width, height: (width * box.height) / box.width }
  if (height && box) return { width: (height * box.width) / box.height, height }
  return box
}

function pixels(length: string | undefined): number | undefined {
  // Lengths such as `100%` or `2em` don't match and count as not declared, and so does zero.
  const match = /^(\d*\.?\d+)(?:px)?$/.exec(length ?? '')
  return match ? Number(match[1]) || undefined : undefined
}
