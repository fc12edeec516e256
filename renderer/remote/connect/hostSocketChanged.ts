type Listener = (connectionKey: string) => void

const listeners = new Set<Listener>()

/** Tells that a host's event socket opened or was lost. */
export const hostSocketChanged = {
  send(connectionKey: string): void {
    for (const listener of listeners) listener(connectionKey)
  },
  listen(listener: Listener): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
}
