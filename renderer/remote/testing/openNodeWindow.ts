import 'fake-indexeddb/auto'
import { WebSocket } from 'ws'

/** A simulated page in Node, with the browser functions that the client needs without rendering. */
export interface NodeWindow {
  /** The contents of the page's storage, which survive a reload. */
  readonly storage: Map<string, string>
  /** Simulates that the page was hidden or the machine asleep for this time. */
  hideFor: (milliseconds: number) => void
}

/** Ignores connection errors, which never crash a real page, even without an error listener. */
class PageSocket extends WebSocket {
  constructor(url: string | URL) {
    super(url)
    this.on('error', () => undefined)
  }
}

/**
 * Call this before importing any module of the client, because some of them access the page while loading.
 */
export function openNodeWindow(): NodeWindow {
  const storage = new Map<string, string>()
  const page = new EventTarget()
  const document = Object.assign(new EventTarget(), {
    hidden: false,
    visibilityState: 'visible',
    documentElement: { dataset: {}, style: {} },
  })
  const localStorage = {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => void storage.set(key, value),
    removeItem: (key: string) => void storage.delete(key),
  }
  Object.assign(globalThis, {
    document,
    localStorage,
    WebSocket: PageSocket,
    window: globalThis,
    addEventListener: page.addEventListener.bind(page),
    removeEventListener: page.removeEventListener.bind(page),
    requestAnimationFrame: (callback: () => void) => setTimeout(callback, 4),
    cancelAnimationFrame: clearTimeout,
  })

  function show(visibilityState: 'hidden' | 'visible') {
    Object.assign(document, { visibilityState, hidden: visibilityState === 'hidden' })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  return {
    storage,
    hideFor(milliseconds) {
      const { now } = Date
      show('hidden')
      Date.now = () => now() + milliseconds
      show('visible')
      Date.now = now
    },
  }
}
