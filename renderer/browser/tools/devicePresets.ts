import type { BrowserDeviceEmulation } from '../../contracts/records/hosts/browser.ts'

const device = (id: string, width: number, height: number, deviceScaleFactor = 1) => ({
  id,
  width,
  height,
  deviceScaleFactor,
  // Screens with a higher pixel density are treated as mobile devices with touch.
  mobile: deviceScaleFactor > 1,
  touch: deviceScaleFactor > 1,
})

/**
 * The names aren't translated, because they are names of products. The preset `Responsive` keeps the current
 * size.
 */
export const BROWSER_DEVICE_PRESETS = [
  device('4K', 3840, 2160),
  device('Laptop L', 1440, 900),
  device('Laptop', 1024, 768),
  device('Surface Pro 7', 912, 1368, 2),
  device('iPad Air', 820, 1180, 2),
  device('iPad Mini', 768, 1024, 2),
  device('Surface Duo', 540, 720, 2.5),
  device('iPhone 15 Pro Max', 430, 932, 3),
  device('Pixel 8', 412, 915, 2.625),
  device('iPhone 15 Pro', 393, 852, 3),
  device('Samsung Galaxy S24 Ultra', 412, 915, 3.5),
  device('iPhone SE', 375, 667, 2),
]

export const RESPONSIVE = 'Responsive'

export const BROWSER_EMULATION_SCALES = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2]

export function withPreset(base: BrowserDeviceEmulation, id: string): BrowserDeviceEmulation {
  const preset = BROWSER_DEVICE_PRESETS.find((each) => each.id === id)
  if (!preset) return { ...base, deviceScaleFactor: 1, mobile: false, touch: false, preset: RESPONSIVE }
  const { id: _, ...size } = preset
  return { ...base, ...size, preset: id }
}

/** Returns undefined unless the text is a whole number within the limits. */
export function readSide(typed: string): number | undefined {
  const side = /^\s*\d+\s*$/.test(typed) ? Number(typed) : Number.NaN
  return side >= 240 && side <= 7680 ? side : undefined
}
