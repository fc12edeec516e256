import { useEffectEvent, useLayoutEffect, useSyncExternalStore } from 'react'

/** The close functions of open dialogs, the topmost last. Dialogs that are closing are not included. */
let closers: readonly (() => void)[] = []
const listeners = new Set<() => void>()

function replaceClosers(next: readonly (() => void)[]) {
  closers = next
  for (const listener of listeners) listener()
}

/**
 * Everything that is open above the page: dialogs, menus, and overlays. Going back, on a phone or in a
 * browser, closes the topmost one before it leaves a screen.
 */
export const openDialogs = {
  /**
   * Counts something as an open dialog that isn't one of the app's own, such as the system's folder dialog.
   * Returns a function that ends this.
   */
  hold(): () => void {
    const closer = () => undefined
    replaceClosers([...closers, closer])
    return () => replaceClosers(closers.filter((other) => other !== closer))
  },
  count: () => closers.length,
  closeTop: () => closers.at(-1)?.(),
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}

export const useHasOpenDialog = (): boolean =>
  useSyncExternalStore(openDialogs.subscribe, () => openDialogs.count() > 0)

/**
 * Makes a phone's or browser's Back close this dialog, menu or overlay. `close` may do nothing, for example
 * if typed text would be lost. `isBeneath` returns whether this one opens below another one, which Back must
 * close first.
 */
export function useClosedByBack(isOpen: boolean, close: () => void, isBeneath = () => false): void {
  const closeNow = useEffectEvent(close)
  const opensBeneath = useEffectEvent(isBeneath)
  useLayoutEffect(() => {
    if (!isOpen) return
    const closer = () => closeNow()
    replaceClosers(opensBeneath() ? [closer, ...closers] : [...closers, closer])
    return () => replaceClosers(closers.filter((other) => other !== closer))
  }, [isOpen])
}
