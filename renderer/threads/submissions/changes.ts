const listeners = new Set<() => void>()
let channel: BroadcastChannel | undefined

/**
 * Calls the listener when this or another window changes a stored message, often more than once per change.
 */
export function subscribeClientSubmissions(listener: () => void): () => void {
  listeners.add(listener)
  openChannel()
  return () => listeners.delete(listener)
}

export function notifyClientSubmissionsChanged(): void {
  tellListeners()
  try {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
    openChannel()?.postMessage('changed')
  } catch {
    channel?.close()
    channel = undefined
  }
}

function openChannel(): BroadcastChannel | undefined {
  if (channel || typeof window === 'undefined' || typeof BroadcastChannel === 'undefined') return channel
  channel = new BroadcastChannel('quorvane-client-draft-submissions-v1')
  channel.addEventListener('message', tellListeners)
  return channel
}

function tellListeners(): void {
  for (const listener of listeners) listener()
}
