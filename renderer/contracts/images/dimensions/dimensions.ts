export type ImageDimensions = { width: number; height: number }

/** Readers see the beginning of a file. What they know when it isn't enough may still have to do. */
export type DimensionsResult =
  | { state: 'settled'; dimensions: ImageDimensions | undefined }
  | { state: 'need_more'; fallback: ImageDimensions | undefined }

export function settled(dimensions?: ImageDimensions): DimensionsResult {
  return { state: 'settled', dimensions }
}

export function needMore(fallback?: ImageDimensions): DimensionsResult {
  return { state: 'need_more', fallback }
}

/** As displayed: an orientation above 4 lays the picture on its side. */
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
