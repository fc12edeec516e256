import type { ScreenOrientation } from '../../../contracts/wire/devicePreview.ts'

/** Clockwise, in degrees. */
export type PictureTurn = 0 | 90 | 180 | -90

/** Some pictures come as the device's memory has them, and have to be turned to stand upright. */
export function pictureTurn(width: number, height: number, orientation: ScreenOrientation): PictureTurn {
  if (orientation === 'portrait_upside_down') return 180
  if (width > height || orientation === 'portrait') return 0
  return orientation === 'landscape_left' ? 90 : -90
}

/** Width and height as the user sees them, and how far the picture has to be turned for that. */
export type UprightPicture = { width: number; height: number; turn: PictureTurn }

export function uprightPicture(
  width: number,
  height: number,
  orientation: ScreenOrientation,
): UprightPicture {
  const turn = pictureTurn(width, height, orientation)
  return Math.abs(turn) === 90 ? { width: height, height: width, turn } : { width, height, turn }
}
