const listeners = new Set<() => void>()

/** For whatever covers the panes. Returns the end of the subscription. */
export function subscribeDismissAll(dismiss: () => void): () => void {
  listeners.add(dismiss)
  return () => void listeners.delete(dismiss)
}

/** Clears the view for a thread that is opened from outside the window. */
export function dismissAll(): void {
  for (const dismiss of new Set(listeners)) dismiss()
}
