/*
 * Shows the known details of a media file in one line, or nothing if there are none.
 */
import { formatBytes } from '../../frame/util/formatBytes.ts'

export type MediaDetails = {
  width?: number
  height?: number
  sizeBytes?: number | undefined
  duration?: number
}

export function MediaDetailsLine({ width, height, sizeBytes, duration = Number.NaN }: MediaDetails) {
  const seconds = Math.floor(duration)
  // Example: a duration of 125.7 seconds becomes 2:05. An unknown or endless duration isn't
  // finite, so it is left out.
  const parts = [
    width && height && `${width} × ${height}`,
    sizeBytes !== undefined && formatBytes(sizeBytes),
    Number.isFinite(seconds) && `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`,
  ].filter(Boolean)
  return (
    parts.length > 0 && (
      <p className="pb-2 text-center text-xs text-muted tabular-nums">{parts.join(' · ')}</p>
    )
  )
}
