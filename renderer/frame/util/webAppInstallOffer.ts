import { useSyncExternalStore } from 'react'

/** The browser's offer to install the page as an app. It can be used once. */
interface InstallPromptEvent extends Event {
  prompt: () => Promise<unknown>
}

let offer: InstallPromptEvent | undefined
const listeners = new Set<() => void>()

function setOffer(next: InstallPromptEvent | undefined) {
  offer = next
  for (const listener of listeners) listener()
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const webAppInstallOffer = {
  /**
   * Starts to listen for the browser's offer to install the app. Call it early, because the browser makes the
   * offer before any screen needs it.
   */
  watch(): void {
    window.addEventListener('beforeinstallprompt', (event) => {
      event.preventDefault() // Otherwise, the browser shows a banner of its own.
      setOffer(event as InstallPromptEvent)
    })
    window.addEventListener('appinstalled', () => setOffer(undefined))
  },
  isAvailable: (): boolean => offer !== undefined,
  accept(): void {
    const accepted = offer
    setOffer(undefined)
    accepted?.prompt().catch(() => undefined) // The user may decline; the browser offers it again later.
  },
}

export const useWebAppInstallOffer = () => useSyncExternalStore(subscribe, webAppInstallOffer.isAvailable)
