import { type ThreadCommand, ThreadCommandSchema } from '../contracts/records/threads/threadCommand.ts'

/** `connectionKey` is undefined for the window's own back end. */
type Listener = (command: ThreadCommand, connectionKey: string | undefined) => void

const listeners = new Set<Listener>()

/**
 * Subscribes to the thread commands that a host has carried out for any window, since the host's list of
 * threads doesn't show all of their effects.
 */
export function subscribeIncomingThreadCommands(listener: Listener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/**
 * Call this with every event from a host. Notifies the subscribers if the event contains a thread command.
 */
export function noteThreadCommandEvent(event: { type: string }, connectionKey?: string): void {
  if (event.type !== 'remote-threads-changed' || !('command' in event)) return
  const { data } = ThreadCommandSchema.safeParse(event.command)
  if (data) for (const listener of listeners) listener(data, connectionKey)
}
