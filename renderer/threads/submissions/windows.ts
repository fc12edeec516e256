/*
 * Tracks which windows of this browser profile are open. Each has a key in web storage, and holds a lock that
 * is released if the window crashes.
 */

export const CLIENT_DRAFT_WINDOW_KEY_PREFIX = 'quorvane-client-draft-window-v1:'

const lockNameOf = (key: string) =>
  `quorvane.client-draft.window.${key.slice(CLIENT_DRAFT_WINDOW_KEY_PREFIX.length)}`
const lockedValueOf = (key: string) => JSON.stringify({ formatVersion: 1, lockName: lockNameOf(key) })

type Registration = { key: string; hasLock: Promise<unknown>; end: AbortController }

let registration: Registration | undefined
const hideListeners = new Set<() => void>()
const changeListeners = new Set<() => void>()

export function registerClientDraftWindow(): void {
  if (registration || typeof window === 'undefined') return
  const key = CLIENT_DRAFT_WINDOW_KEY_PREFIX + crypto.randomUUID()
  if (!tryStorage(() => localStorage.setItem(key, 'active'))) return
  const end = new AbortController()
  registration = { key, end, hasLock: holdOwnLock(key, end.signal) }
  window.addEventListener('pagehide', handlePageHide, { signal: end.signal })
  window.addEventListener('storage', handleStorageChange, { signal: end.signal })
  announceChange()
}

/**
 * Holds a lock as long as this window is open. If locks aren't available, other windows can't tell whether
 * this one was closed. Its key in web storage then keeps the value "active", and they always treat it as
 * open.
 */
function holdOwnLock(key: string, ended: AbortSignal): Promise<unknown> {
  return new Promise<void>((settled) => {
    if (!navigator.locks) return settled()
    navigator.locks
      .request(lockNameOf(key), async () => {
        if (ended.aborted) return
        tryStorage(() => localStorage.setItem(key, lockedValueOf(key)))
        settled()
        await new Promise((release) => ended.addEventListener('abort', release))
      })
      .then(settled, () => settled())
  })
}

export function unregisterClientDraftWindow(): void {
  const ended = registration
  registration = undefined
  if (!ended) return
  tryStorage(() => localStorage.removeItem(ended.key))
  ended.end.abort()
}

export function isSoleClientDraftWindow(): boolean {
  registerClientDraftWindow()
  try {
    return registration !== undefined && otherWindowKeys().length === 0
  } catch {
    return false
  }
}

/** Removes the keys of windows that no longer exist. Returns whether there were any. */
export async function clearStaleClientDraftWindows(): Promise<boolean> {
  registerClientDraftWindow()
  await registration?.hasLock
  if (!navigator.locks) return false
  const saysLocked = (key: string) => localStorage.getItem(key) === lockedValueOf(key)
  const removals = otherWindowKeys()
    .filter(saysLocked)
    .map((key) =>
      navigator.locks.request(
        lockNameOf(key),
        { ifAvailable: true },
        (lock) => lock !== null && saysLocked(key) && tryStorage(() => localStorage.removeItem(key)),
      ),
    )
  return (await Promise.all(removals)).includes(true)
}

/** Calls the listener when the page is being left or closed, while this window still counts as open. */
export function onClientDraftWindowHide(listener: () => void): () => void {
  hideListeners.add(listener)
  return () => hideListeners.delete(listener)
}

/** Calls the listener when this window has registered, or another one was opened or closed. */
export function onClientDraftWindowsChanged(listener: () => void): void {
  changeListeners.add(listener)
}

function handlePageHide({ persisted }: PageTransitionEvent): void {
  for (const listener of hideListeners) listener()
  if (!persisted) unregisterClientDraftWindow()
}

function handleStorageChange({ key }: StorageEvent): void {
  if (key?.startsWith(CLIENT_DRAFT_WINDOW_KEY_PREFIX)) announceChange()
}

function announceChange(): void {
  for (const listener of changeListeners) listener()
}

const otherWindowKeys = () =>
  Object.keys(localStorage).filter(
    (key) => key.startsWith(CLIENT_DRAFT_WINDOW_KEY_PREFIX) && key !== registration?.key,
  )

function tryStorage(change: () => void): boolean {
  try {
    change()
    return true
  } catch {
    return false
  }
}
