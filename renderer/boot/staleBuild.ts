import { whenPageIsServed } from '../shell/deferred/pageServer.ts'

const STALE_BUILD_TEXTS = [
  'Failed to fetch dynamically imported module',
  'error loading dynamically imported module',
  'Importing a module script failed',
  'Unable to preload CSS',
]
const RELOAD_MARK = 'quorvane:stale-build-reload'
const SHORTEST_INTERVAL_MS = 60_000

let isReloading = false

/**
 * Whether a script of this page couldn't be loaded. Usually the host is just unreachable, and the script
 * loads when it is needed again. The boot screen checks whether the host serves another build.
 */
export function isMissingCode(failure: unknown): boolean {
  if (globalThis.quorvaneHost) return false
  const message = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : ''
  return STALE_BUILD_TEXTS.some((text) => message.includes(text))
}

/**
 * Reloads the page if a failure may come from a new version on the host, at most once a minute. Returns
 * whether the page is about to reload. The failure must not be shown then.
 */
export function recoverFromStaleBuild(failure: unknown): boolean {
  if (isReloading) return true
  if (!isMissingCode(failure)) return false
  const request = new CustomEvent('quorvane:recover-stale-build', { cancelable: true })
  // If the page has a boot screen, the boot screen cancels this event and handles the recovery itself.
  if (!window.dispatchEvent(request)) {
    isReloading = true
    return true
  }
  if (!markReload()) return false
  isReloading = true
  // An unreachable host causes the same error, so only reload once the host responds.
  void whenPageIsServed().then(() => location.reload())
  return true
}

function markReload(): boolean {
  try {
    const last = Number(sessionStorage.getItem(RELOAD_MARK) ?? 0)
    if (Date.now() - last < SHORTEST_INTERVAL_MS) return false
    sessionStorage.setItem(RELOAD_MARK, String(Date.now()))
    return true
  } catch {
    return false // Without the mark, the page could reload endlessly.
  }
}
