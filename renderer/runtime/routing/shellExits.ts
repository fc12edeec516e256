const listeners = new Set<(shellId: string) => void>()

/** Hears of every shell that ends on any host, also of those that this window has no tab for. */
export function watchShellExits(listener: (shellId: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function noteShellExit(shellId: string): void {
  for (const listener of listeners) listener(shellId)
}
