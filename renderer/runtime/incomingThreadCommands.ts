import { type ThreadCommand, ThreadCommandSchema } from '../contracts/records/threads/threadCommand.ts'

/** `connectionKey`: of a paired host; none for a desktop window's own. */
type Listener = (command: ThreadCommand, connectionKey: string | undefined) => void

const listeners = new Set<Listener>()

/** Commands that a host has carried out, for this window or another, and of which its lists don't tell all. */
export function subscribeIncomingThreadCommands(listener: Listener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Takes any event of a host. */
export function noteThreadCommandEvent(event: { type: string }, connectionKey?: string): void {
  if (event.type !== 'remote-threads-changed' || !('command' in event)) return
  const { data } = ThreadCommandSchema.safeParse(event.command)
  if (data) for (const listener of listeners) listener(data, connectionKey)
}
