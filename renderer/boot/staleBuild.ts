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
 * Whether somebody wanted code that did not come, in a page that is served. Mostly the host is away: then it comes when
 * it is wanted again. The boot screen finds out whether another build is served.
 */
export function isMissingCode(failure: unknown): boolean {
  if (globalThis.quorvaneHost) return false
  const message = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : ''
  return STALE_BUILD_TEXTS.some((text) => message.includes(text))
}

/**
 * Reloads the page when a failure comes from a newer deployment, at most once a minute. True when a reload is under
 * way: the failure must not be shown then.
 */
export function recoverFromStaleBuild(failure: unknown): boolean {
  if (isReloading) return true
  if (!isMissingCode(failure)) return false
  const request = new CustomEvent('quorvane:recover-stale-build', { cancelable: true })
  // The boot screen, where the page has one, takes the recovery over by cancelling.
  if (!window.dispatchEvent(request)) {
    isReloading = true
    return true
  }
  if (!markReload()) return false
  isReloading = true
  // A host that is away fails with the same words.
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
    return false // Without a mark the page might reload for ever.
  }
}
