/*
 * Formats a byte count in steps of 1024, so 1536 becomes "1.5 KB" in English.
 */
import { formatDecimal } from './formatDecimal.ts'

const UNITS = ['B', 'KB', 'MB', 'GB']

export function formatBytes(bytes: number): string {
  let value = bytes
  let unit = 0
  // Stops at the last unit, so larger values stay in GB.
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  return `${unit === 0 ? Math.round(value) : formatDecimal(value, 1)} ${UNITS[unit]}`
}
