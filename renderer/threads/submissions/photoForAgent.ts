import { isCoarseInput } from '../../runtime/values/viewport.ts'

/** No model uses more pixels than this along one side. */
const MAX_EDGE_PX = 2576
const MIN_BYTES = 1_000_000

/**
 * Shrinks the photo of a phone or tablet, which is several times larger than what an agent can see of it.
 * Returns other files unchanged.
 */
export async function photoForAgent(photo: Blob): Promise<Blob> {
  if (!isCoarseInput() || photo.type !== 'image/jpeg' || photo.size < MIN_BYTES) return photo
  try {
    const bitmap = await createImageBitmap(photo)
    try {
      const factor = MAX_EDGE_PX / Math.max(bitmap.width, bitmap.height)
      if (factor >= 1) return photo
      const canvas = new OffscreenCanvas(
        Math.round(bitmap.width * factor),
        Math.round(bitmap.height * factor),
      )
      const context = canvas.getContext('2d')!
      context.imageSmoothingQuality = 'high'
      context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
      const smaller = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
      return smaller.size < photo.size ? smaller : photo
    } finally {
      bitmap.close()
    }
  } catch {
    return photo // The photo is damaged, or the browser lacks `OffscreenCanvas`.
  }
}
