import type { PairingClient } from './sessions.ts'

/* Every client sends the same name for itself, but browsers also say where they run. Only names, so nothing to translate. */

const SYSTEMS: readonly [RegExp, string][] = [
  [/iPhone|iPod/, 'iPhone'],
  [/iPad/, 'iPad'],
  [/Android/, 'Android'],
  [/CrOS/, 'ChromeOS'],
  [/Windows/, 'Windows'],
  [/Macintosh/, 'Mac'],
  [/Linux/, 'Linux'],
]

/** Most browsers also name those that they resemble, so the order matters. */
const BROWSERS: readonly [RegExp, string][] = [
  [/Edg(?:A|iOS)?\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/SamsungBrowser\//, 'Samsung Internet'],
  [/Firefox\/|FxiOS\//, 'Firefox'],
  [/Chrome\/|CriOS\//, 'Chrome'],
  [/Safari\//, 'Safari'],
]

/** How the user recognises a device in the list of those that are paired. */
export function describeClient(
  userAgent: string | undefined,
  sent: { label?: string | undefined; deviceType?: string | undefined } = {},
): PairingClient {
  const find = (names: typeof SYSTEMS) => names.find(([pattern]) => pattern.test(userAgent ?? ''))?.[1]
  const [system, browser] = [find(SYSTEMS), find(BROWSERS)]
  if (system && browser) return { label: system, device: browser }
  return { label: sent.label ?? '', device: sent.deviceType ?? '' }
}
