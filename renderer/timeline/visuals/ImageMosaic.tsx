import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { DisplayImage } from '../../threads/projection/displayImages.ts'

export const ImageMosaic = notBuiltView<{ sources: DisplayImage[]; pendingTileCount?: number }>(
  'image mosaic',
)
