import { useEffectEvent, useLayoutEffect } from 'react'

/** The top one comes last. What is already leaving is none of them. */
let closers: readonly (() => void)[] = []
const listeners = new Set<() => void>()

function replaceClosers(next: readonly (() => void)[]) {
  closers = next
  for (const listener of listeners) listener()
}

/** What is open over the screens, for a phone's way back: it closes the top one before it leaves a screen. */
export const openDialogs = {
  count: () => closers.length,
  closeTop: () => closers.at(-1)?.(),
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}

/**
 * `close` may do nothing, where something typed would be lost for example. `isBeneath`: another screen covers it already as
 * it opens, and is to close first.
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
