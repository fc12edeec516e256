/*
 * Turns raw download numbers into a whole percentage from 0 to 100, a flag for a known size, and a
 * line of byte counts.
 */
import { formatBytes } from '../../frame/util/formatBytes.ts'

export function updateProgressView(
  percent: number,
  transferred: number | null,
  total: number | null,
): { determinate: boolean; percent: number; byteLine: string | undefined } {
  return {
    determinate: total !== null && total > 0,
    percent: Math.min(100, Math.max(0, Math.round(percent))),
    byteLine: byteLineOf(transferred, total),
  }
}

/**
 * Zero bytes are shown beside a known total, but without one they give no line.
 */
function byteLineOf(transferred: number | null, total: number | null): string | undefined {
  if (total && transferred !== null) return `${formatBytes(transferred)} / ${formatBytes(total)}`
  return transferred ? formatBytes(transferred) : undefined
}
