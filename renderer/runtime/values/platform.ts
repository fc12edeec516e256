export type ClientPlatform = 'windows' | 'android' | 'ios' | 'macos' | 'web'

/** The device a browser-served client runs on. A desktop window knows its own platform better. */
export function detectClientPlatform(device = globalThis.navigator as Device | undefined): ClientPlatform {
  if (!device) return 'web'
  const agent = device.userAgent
  if (/windows/i.test(agent)) return 'windows'
  if (/android/i.test(agent)) return 'android'
  if (/ipad|iphone|ipod/i.test(agent)) return 'ios'
  // A tablet that asks for desktop pages calls itself a Mac; no Mac has a touch screen.
  if (device.platform === 'MacIntel' && (device.maxTouchPoints ?? 0) > 1) return 'ios'
  if (/macintosh|mac os x/i.test(agent)) return 'macos'
  return 'web'
}

/** The same in the words of `platform` below. */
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

/** Only Safari on phones and tablets has this member, and it never offers to install. */
export function installsByHand(): boolean {
  return 'standalone' in navigator && navigator.standalone === false && navigator.maxTouchPoints > 0
}

/** The platform as the host object of this window names it: `win32`, `darwin` or `linux`. In a browser, the host's. */
export function currentPlatform(): string | undefined {
  return (globalThis.quorvaneHost ?? globalThis.quorvane)?.platform as string | undefined
}

interface Device {
  userAgent: string
  platform?: string
  maxTouchPoints?: number
}
