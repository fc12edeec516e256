export type ClientPlatform = 'windows' | 'android' | 'ios' | 'macos' | 'web'

/**
 * Detects the platform of the device that shows a browser-served client. Desktop windows get theirs from the
 * shell.
 */
export function detectClientPlatform(device = globalThis.navigator as Device | undefined): ClientPlatform {
  if (!device) return 'web'
  const agent = device.userAgent
  if (/windows/i.test(agent)) return 'windows'
  if (/android/i.test(agent)) return 'android'
  if (/ipad|iphone|ipod/i.test(agent)) return 'ios'
  // iPads that request desktop pages identify as a Mac, but no Mac has a touch screen.
  if (device.platform === 'MacIntel' && (device.maxTouchPoints ?? 0) > 1) return 'ios'
  if (/macintosh|mac os x/i.test(agent)) return 'macos'
  return 'web'
}

/** Detects the platform of the user's device. Uses the same names as hosts do for theirs. */
export function detectDevicePlatform(): 'win32' | 'darwin' | 'linux' {
  const device = detectClientPlatform()
  if (device === 'macos' || device === 'ios') return 'darwin'
  return device === 'windows' ? 'win32' : 'linux'
}

/** Whether the page runs as an installed web app rather than in a browser tab. */
export function isStandaloneWebApp(): boolean {
  if (typeof window === 'undefined') return false
  return (
    window.matchMedia?.('(display-mode: standalone)').matches === true ||
    (navigator as { standalone?: boolean }).standalone === true
  )
}

/**
 * Whether the user has to install the web app manually. Only Safari on phones and tablets defines
 * `navigator.standalone`, and it never offers to install.
 */
export function installsByHand(): boolean {
  return 'standalone' in navigator && navigator.standalone === false && navigator.maxTouchPoints > 0
}

/**
 * Returns the platform that the window's host reports: `win32`, `darwin` or `linux`. In a browser, that is
 * the host's, not the device's.
 */
export function currentPlatform(): string | undefined {
  return (globalThis.quorvaneHost ?? globalThis.quorvane)?.platform as string | undefined
}

interface Device {
  userAgent: string
  platform?: string
  maxTouchPoints?: number
}
