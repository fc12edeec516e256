import type { PairingClient } from './sessions.ts'

/*
 * All clients send the same label, so the device is named after the system and browser in its user agent.
 * These are proper names, which need no translation.
 */

const SYSTEMS: readonly [RegExp, string][] = [
  [/iPhone|iPod/, 'iPhone'],
  [/iPad/, 'iPad'],
  [/Android/, 'Android'],
  [/CrOS/, 'ChromeOS'],
  [/Windows/, 'Windows'],
  [/Macintosh/, 'Mac'],
  [/Linux/, 'Linux'],
]

/** The order matters: most browsers also list the browsers that they are compatible with. */
const BROWSERS: readonly [RegExp, string][] = [
  [/Edg(?:A|iOS)?\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/SamsungBrowser\//, 'Samsung Internet'],
  [/Firefox\/|FxiOS\//, 'Firefox'],
  [/Chrome\/|CriOS\//, 'Chrome'],
  [/Safari\//, 'Safari'],
]

/** The name and kind under which the user sees this device in the list of paired devices. */
export function describeClient(
  userAgent: string | undefined,
  sent: { label?: string | undefined; deviceType?: string | undefined } = {},
): PairingClient {
  const find = (names: typeof SYSTEMS) => names.find(([pattern]) => pattern.test(userAgent ?? ''))?.[1]
  const [system, browser] = [find(SYSTEMS), find(BROWSERS)]
  if (system && browser) return { label: system, device: browser }
  return { label: sent.label ?? '', device: sent.deviceType ?? '' }
}
