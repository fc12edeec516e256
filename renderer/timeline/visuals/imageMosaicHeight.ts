import type { DisplayImage } from '../../threads/projection/displayImages.ts'

/** notBuilt: how high `ImageMosaic` will be at a width, for one image or several. Without an answer the row is measured. */
export function imageMosaicHeight(_images: readonly DisplayImage[], _width: number): number | undefined {
  return undefined
}
