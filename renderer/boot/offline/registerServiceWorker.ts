import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isStandaloneWebApp } from '../../runtime/values/platform.ts'

/** Registers the service worker that serves this page offline, and tells it which files the page loaded. */
export async function registerCanonicalServiceWorker(): Promise<void> {
  if (globalThis.quorvaneHost || !('serviceWorker' in navigator) || !isSecureContext) return
  if (document.readyState !== 'complete') await nextEvent('load')
  while (!navigator.onLine) await nextEvent('online')
  const registration = await registerWorker()
  // Ask the browser to keep the page's data. Otherwise, a device that is short of space may delete text that
  // wasn't sent yet. Only ask in an installed app, because some browsers would show the user a question on an
  // ordinary page.
  if (isStandaloneWebApp()) ignoreFailure(navigator.storage?.persist?.())
  reportLoadedFiles(registration, `${location.origin}/assets/`)
}

/** Registers the service worker, if that hasn't been done yet. */
const registerWorker = () =>
  navigator.serviceWorker.register('/service-worker.js', { scope: '/', updateViaCache: 'none' })

/**
 * Whether the browser trusts the page's certificate. Without this trust, the browser runs no service worker,
 * even if the user has accepted the certificate.
 */
export async function isCertificateTrusted(): Promise<boolean> {
  if (globalThis.quorvaneHost) return true
  if (!isSecureContext) return false
  if (!('serviceWorker' in navigator)) return true // Also missing in private windows.
  return registerWorker().then(
    () => true,
    (error: unknown) => !(error instanceof DOMException && error.name === 'SecurityError'),
  )
}

function reportLoadedFiles(registration: ServiceWorkerRegistration, prefix: string): void {
  const filesOf = (entries: PerformanceEntryList) =>
    entries.map(({ name }) => name).filter((name) => name.startsWith(prefix))
  const loaded = () => filesOf(performance.getEntriesByType('resource'))
  const tell = (urls: readonly string[], ...workers: (ServiceWorker | null)[]) => {
    for (const worker of new Set(workers)) worker?.postMessage({ type: 'cache-build-assets', urls })
  }
  const { active, waiting, installing } = registration
  const known = new Set(loaded())
  tell([...known], active, waiting, installing)
  registration.addEventListener('updatefound', () => tell(loaded(), registration.installing))
  void navigator.serviceWorker.ready.then((ready) => tell(loaded(), ready.active))

  if (typeof PerformanceObserver === 'undefined') return
  new PerformanceObserver((list) => {
    const news = filesOf(list.getEntries()).filter((url) => !known.has(url))
    for (const url of news) known.add(url)
    if (news.length > 0) tell(news, registration.active, registration.waiting, registration.installing)
  }).observe({ type: 'resource', buffered: false })
}

const nextEvent = (name: 'load' | 'online') =>
  new Promise((resolve) => window.addEventListener(name, resolve, { once: true }))
