import type { ScreenOrientation } from '../../../contracts/wire/devicePreview.ts'
import { uprightPicture } from '../kit/pictureTurn.ts'

export type FoldSide = 'left' | 'right'

/** Rotates a picture upright and draws one half of it on the canvas, which gets the size of that half. */
export function drawFoldHalf(
  target: HTMLCanvasElement,
  source: CanvasImageSource,
  sourceWidth: number,
  sourceHeight: number,
  orientation: ScreenOrientation,
  side: FoldSide,
): void {
  const { width, height, turn } = uprightPicture(sourceWidth, sourceHeight, orientation)
  const leftWidth = Math.floor(width / 2)
  const halfWidth = side === 'left' ? leftWidth : width - leftWidth
  if (halfWidth <= 0 || height <= 0) return
  // Setting the size always clears the canvas, so set it only if it has changed.
  if (target.width !== halfWidth) target.width = halfWidth
  if (target.height !== height) target.height = height
  const context = target.getContext('2d')
  if (!context) return
  context.resetTransform()
  context.clearRect(0, 0, halfWidth, height)
  if (side === 'right') context.translate(-leftWidth, 0)
  if (turn === 90) context.translate(width, 0)
  if (turn === 180) context.translate(width, height)
  if (turn === -90) context.translate(0, height)
  context.rotate((turn * Math.PI) / 180)
  context.drawImage(source, 0, 0)
}
