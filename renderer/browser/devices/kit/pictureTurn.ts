import type { ScreenOrientation } from '../../../contracts/wire/devicePreview.ts'

/** The clockwise rotation in degrees. */
export type PictureTurn = 0 | 90 | 180 | -90

/**
 * Returns the rotation that a picture needs to be upright. Some devices send pictures without regard to their
 * orientation.
 */
export function pictureTurn(width: number, height: number, orientation: ScreenOrientation): PictureTurn {
  if (orientation === 'portrait_upside_down') return 180
  if (width > height || orientation === 'portrait') return 0
  return orientation === 'landscape_left' ? 90 : -90
}

/** The size of a picture once it is upright, and the rotation that it needs for that. */
export type UprightPicture = { width: number; height: number; turn: PictureTurn }

export function uprightPicture(
  width: number,
  height: number,
  orientation: ScreenOrientation,
): UprightPicture {
  const turn = pictureTurn(width, height, orientation)
  return Math.abs(turn) === 90 ? { width: height, height: width, turn } : { width, height, turn }
}
