/** Tells the styles what kind of viewport and window this is. The client runtime keeps the marks current. */
export function markLayout() {
  try {
    const root = document.documentElement
    const matches = (query: string) => window.matchMedia(query).matches
    root.toggleAttribute('data-compact-layout', matches('(max-width: 767px)'))
    root.toggleAttribute('data-coarse-input', matches('(hover: none), (pointer: coarse)'))

    const isInstalled =
      (navigator as { standalone?: boolean }).standalone === true ||
      matches('(display-mode: standalone)') ||
      matches('(display-mode: fullscreen)')
    root.toggleAttribute('data-pwa-standalone', isInstalled)
    root.toggleAttribute('data-mobile-standalone', isInstalled)
    root.setAttribute('data-client-host', globalThis.quorvaneHost ? 'desktop-shell' : 'browser')

    // A tablet that asks for desktop pages calls itself a Mac; no Mac has a touch screen.
    const isIos =
      /iPad|iPhone|iPod/i.test(navigator.userAgent) ||
      (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)
    if (isInstalled && isIos) root.style.height = '100lvh'
  } catch {
    // The client runtime evaluates the same things again.
  }
}
