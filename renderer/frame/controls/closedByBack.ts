import { useEffectEvent, useLayoutEffect } from 'react'

/** The top one comes last. What is already leaving is none of them. */
let closers: readonly (() => void)[] = []
const listeners = new Set<() => void>()

function replaceClosers(next: readonly (() => void)[]) {
  closers = next
  for (const listener of listeners) listener()
}

/** The dialogs and sheets that are open, for a phone's way back: it closes the top one before it leaves a screen. */
export const openDialogs = {
  areThere: () => closers.length > 0,
  closeTop: () => closers.at(-1)?.(),
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}

/** `close` does what Escape would, which may be nothing. */
export function useClosedByBack(isOpen: boolean, close: () => void): void {
  const closeNow = useEffectEvent(close)
  useLayoutEffect(() => {
    if (!isOpen) return
    const closer = () => closeNow()
    replaceClosers([...closers, closer])
    return () => replaceClosers(closers.filter((other) => other !== closer))
  }, [isOpen])
}
