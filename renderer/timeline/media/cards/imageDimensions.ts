export type ImageSize = { width: number; height: number }

const MAX_REMEMBERED = 256
const MAX_INLINE_REM = 18
const MAX_INLINE_VIEWPORT_SHARE = 0.4

export const MAX_INLINE_HEIGHT = `min(${MAX_INLINE_REM}rem, ${MAX_INLINE_VIEWPORT_SHARE * 100}vh)`

export const remInPixels = (): number =>
  Number.parseFloat(getComputedStyle(document.documentElement).fontSize)

/** Returns the height of a single image in a column of this width. */
export function inlineImageHeight({ width, height }: ImageSize, columnWidth: number): number {
  return Math.min(
    height,
    MAX_INLINE_REM * remInPixels(),
    MAX_INLINE_VIEWPORT_SHARE * innerHeight,
    (columnWidth * height) / width,
  )
}

/** The sizes of images that have been shown, so that a row has its height at once when it appears again. */
const remembered = new Map<string, ImageSize>()

export const readImageDimensions = (key: string | undefined): ImageSize | undefined =>
  key ? remembered.get(key) : undefined

export function rememberImageDimensions(key: string | undefined, size: ImageSize): void {
  if (!key || key.startsWith('data:')) return
  remembered.delete(key)
  remembered.set(key, size)
  if (remembered.size > MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!)
}

export function validSize({ width = 0, height = 0 }: Partial<ImageSize>): ImageSize | undefined {
  return width > 0 && height > 0 && Number.isFinite(width * height) ? { width, height } : undefined
}

/**
 * Returns an image's size. Prefers the size that was known in advance (`hint`), because the loaded image may
 * be a smaller copy, and swaps its sides if the loaded image is rotated. If the proportions don't match,
 * returns the size of the loaded image.
 */
export function chooseImageDimensions(
  hint: ImageSize | undefined,
  natural: ImageSize | undefined,
): ImageSize | undefined {
  if (!hint || !natural) return hint ?? natural
  const ratio = natural.width / natural.height
  const fits = ({ width, height }: ImageSize) =>
    Math.abs(width / height - ratio) / Math.max(width / height, ratio) <= 0.02
  return [hint, { width: hint.height, height: hint.width }].find(fits) ?? natural
}
