/** Functions and values that a window's host provides by name. Only their callers know the types. */
export type HostObject = Readonly<Record<string, unknown>>

declare global {
  /** Injected by the desktop shell into each of its windows, before any script runs. */
  var quorvaneHost: HostObject | null | undefined
  /** The host bridge of a desktop window, or the bridge object that a browser-served client installed. */
  var quorvane: HostObject | null | undefined
  /** Resolves when the page's styles are loaded, or couldn't be loaded. */
  var quorvaneStyles: Promise<unknown> | undefined
}

export function hasHostBridge(): boolean {
  return 'quorvaneHost' in globalThis || 'quorvane' in globalThis
}

/** Whether this is a window of the desktop shell. */
export function hasDesktopPreload(): boolean {
  return Boolean(globalThis.quorvaneHost)
}

/** Whether this is the chat-only page that the browser extension shows in its side panel. */
export function isChatSidebarSurface(): boolean {
  if (hasDesktopPreload() || typeof location === 'undefined') return false
  // Check for an empty query first: this runs on every render, and parsing is slower.
  return location.search !== '' && new URLSearchParams(location.search).get('surface') === 'chat-sidebar'
}
