/** What a window's host put there: functions and values by name, of a kind only their readers know. */
export type HostObject = Readonly<Record<string, unknown>>

declare global {
  /** Injected by the desktop shell into each of its windows, before any script runs. */
  var quorvaneHost: HostObject | null | undefined
  /** The host bridge of a desktop window, or the bridge object that a browser-served client installed. */
  var quorvane: HostObject | null | undefined
  /** Settles once the page's styles are there. */
  var quorvaneStyles: Promise<unknown> | undefined
}

export function hasHostBridge(): boolean {
  return 'quorvaneHost' in globalThis || 'quorvane' in globalThis
}

/** Whether this is a window of the desktop shell. */
export function hasDesktopPreload(): boolean {
  return Boolean(globalThis.quorvaneHost)
}

/** The chat-only page that a browser extension shows in its side panel. */
export function isChatSidebarSurface(): boolean {
  if (hasDesktopPreload() || typeof location === 'undefined') return false
  // Asked with every render: to read the address takes longer than to see that nothing stands there.
  return location.search !== '' && new URLSearchParams(location.search).get('surface') === 'chat-sidebar'
}
