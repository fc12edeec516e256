/**
 * Sets attributes that describe the screen and the window, for styles that are used before the client starts.
 * The client keeps those for the compact layout and for touch screens up to date.
 */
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

    // An iPad that requests desktop pages identifies as a Mac. But no Mac has a touch screen, so a "Mac" with
    // one is an iPad.
    const isIos =
      /iPad|iPhone|iPod/i.test(navigator.userAgent) ||
      (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)
    if (isInstalled && isIos) root.style.height = '100lvh'
  } catch {
    // A failure can be ignored, because the client sets the attributes for the layout again when it starts.
  }
}
