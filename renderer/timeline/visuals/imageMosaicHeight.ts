/*
 * Computes the grid of an image mosaic and its height from the image count alone, so that the
 * component and the height calculation agree on the layout.
 */
import type { DisplayImage } from '../../state/conversation/projection/displayImages.ts'
import { inlineImageHeight, validSize } from '../media/cards/imageDimensions.ts'

export const MAX_TILES = 6
export const TILE_GAP = 4
export const TILE_ASPECT = 4 / 3
const MAX_TILE_WIDTH = 220

export function mosaicGrid(imageCount: number) {
  const tiles = Math.min(imageCount, MAX_TILES)
  const columns = tiles === 2 || tiles === 4 ? 2 : 3
  return {
    columns,
    rows: Math.ceil(tiles / columns),
    maxWidth: columns * (MAX_TILE_WIDTH + TILE_GAP) - TILE_GAP,
  }
}

/** Returns the height of an `ImageMosaic` at a width. Undefined for a single image of unknown size. */
export function imageMosaicHeight(images: readonly DisplayImage[], width: number): number | undefined {
  if (images.length < 2) {
    const size = images[0] && validSize(images[0])
    return size && inlineImageHeight(size, width)
  }
  const { columns, rows, maxWidth } = mosaicGrid(images.length)
  // Adding one gap to the width gives each column a gap of its own. For 5 images at a width of
  // 800, the grid is capped at 668, so a tile is 672 / 3 - 4 = 220 wide and 165 high, and two rows
  // take 2 * 169 - 4 = 334.
  const tileWidth = (Math.min(width, maxWidth) + TILE_GAP) / columns - TILE_GAP
  return rows * (tileWidth / TILE_ASPECT + TILE_GAP) - TILE_GAP
}
