import 'fake-indexeddb/auto'
import { WebSocket } from 'ws'

/** A page in Node: as much of a browser as the client needs without drawing anything. */
export interface NodeWindow {
  /** What the page keeps from one load to the next. */
  readonly storage: Map<string, string>
  /** The machine sleeps, or the user looks elsewhere, and comes back after this long. */
  hideFor: (milliseconds: number) => void
}

/** No page fails over a socket that doesn't open, whether it listens for errors or not. */
class PageSocket extends WebSocket {
  constructor(url: string | URL) {
    super(url)
    this.on('error', () => undefined)
  }
}

/** Call it before any module of the client is loaded: some read the page while they load. */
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
