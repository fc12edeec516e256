const listeners = new Set<() => void>()

/**
 * Registers something that covers the panes, so that `dismissAll` closes it. Returns a function that
 * unregisters it.
 */
export function subscribeDismissAll(dismiss: () => void): () => void {
  listeners.add(dismiss)
  return () => void listeners.delete(dismiss)
}

/** Closes everything that covers the panes, for example when a thread is opened from outside the window. */
export function dismissAll(): void {
  for (const dismiss of new Set(listeners)) dismiss()
}
