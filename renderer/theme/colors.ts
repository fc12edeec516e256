export type Rgb = readonly [red: number, green: number, blue: number]

/** Reads a colour of three or six hex digits, with or without its number sign. */
export function hexToRgb(hex: string): Rgb {
  const digits = hex.replace('#', '')
  const full = digits.length === 3 ? digits.replaceAll(/./g, '$&$&') : digits
  const value = Number.parseInt(full, 16)
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}

export function rgbToHex(red: number, green: number, blue: number): string {
  const digits = (channel: number) =>
    Math.round(Math.min(255, Math.max(0, channel)))
      .toString(16)
      .padStart(2, '0')
  return `#${digits(red)}${digits(green)}${digits(blue)}`
}

/** Relative luminance as the web accessibility guidelines define it: 0 for black, 1 for white. */
export function relativeLuminance(color: string): number {
  const [red, green, blue] = hexToRgb(color)
  const linear = (channel: number) => {
    const value = channel / 255
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  }
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

export const contrastRatio = (a: string, b: string): number =>
  contrastOfLuminances(relativeLuminance(a), relativeLuminance(b))

const contrastOfLuminances = (a: number, b: number) => (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)

/** Mixes `fraction` of the first colour into the second. */
export function mixColors(a: string, b: string, fraction: number): string {
  const [first, second] = [hexToRgb(a), hexToRgb(b)]
  const mix = (index: 0 | 1 | 2) => first[index] * fraction + second[index] * (1 - fraction)
  return rgbToHex(mix(0), mix(1), mix(2))
}

interface ContrastTarget {
  color: string
  /** The minimum contrast of the text on this background colour. */
  floor: number
}

interface FractionRange {
  min: number
  max: number
  step?: number
}

/**
 * Returns the faintest mix of two colours that is still readable on all these backgrounds, so that muted text
 * is as unobtrusive as each theme allows.
 */
export function findReadableMix(
  foreground: string,
  targets: readonly [ContrastTarget, ...ContrastTarget[]],
  { min, max, step = 0.01 }: FractionRange,
): { color: string; fraction: number } {
  const mixAt = (fraction: number) => mixColors(foreground, targets[0].color, fraction)
  // Computed before the loop, which has up to a hundred steps and runs before a window's first paint.
  const limits = targets.map(({ color, floor }) => ({ luminance: relativeLuminance(color), floor }))
  for (let count = 0; min + count * step <= max + 1e-9; count++) {
    const fraction = min + count * step
    const color = mixAt(fraction)
    const luminance = relativeLuminance(color)
    if (limits.every((limit) => contrastOfLuminances(luminance, limit.luminance) >= limit.floor))
      return { color, fraction }
  }
  return { color: mixAt(max), fraction: max }
}
