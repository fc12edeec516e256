export type ImageDimensions = { width: number; height: number }

/**
 * The size of an image, read from the beginning of its file. `need_more` means that more bytes are needed.
 * `fallback` is the size to use if these contain nothing new.
 */
export type DimensionsResult =
  | { state: 'settled'; dimensions: ImageDimensions | undefined }
  | { state: 'need_more'; fallback: ImageDimensions | undefined }

export function settled(dimensions?: ImageDimensions): DimensionsResult {
  return { state: 'settled', dimensions }
}

export function needMore(fallback?: ImageDimensions): DimensionsResult {
  return { state: 'need_more', fallback }
}

/** Returns the size as displayed. An orientation above 4 means that the image is rotated by 90 degrees. */
export function orient(
  dimensions: ImageDimensions | undefined,
  orientation: number | undefined,
): ImageDimensions | undefined {
  if (!dimensions || !orientation || orientation < 5) return dimensions
  return { width: dimensions.height, height: dimensions.width }
}

export function validDimensions(width: number, height: number): ImageDimensions | undefined {
  return Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0
    ? { width, height }
    : undefined
}
