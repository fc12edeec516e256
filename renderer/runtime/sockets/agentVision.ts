import type { AgentVisionFrame, HostSocketClientMessage } from '../../contracts/wire/frames.ts'

/*
 * While an agent works on a screen, its host can stream what the agent sees. Several views may watch one thread, but
 * the host is told once.
 */

/** The connection key of a paired host; nothing for the window's own back end. */
type OwnerId = string | undefined
type AgentVisionListener = (frame: AgentVisionFrame) => void
/** Sends over the owner's socket; false when that is closed. */
type SendToHost = (message: HostSocketClientMessage) => boolean

interface AgentVisionWatch {
  readonly ownerId: OwnerId
  readonly threadId: string
  readonly watchId: string
  readonly listeners: Set<AgentVisionListener>
}

const watches = new Map<string, AgentVisionWatch>()
const senders = new Map<OwnerId, SendToHost>()

/** `threadId` is the host's own id of the thread. Answers how to stop. */
export function watchAgentVision(
  ownerId: OwnerId,
  threadId: string,
  listener: AgentVisionListener,
): () => void {
  const key = JSON.stringify([ownerId, threadId])
  let watch = watches.get(key)
  if (!watch) {
    watch = { ownerId, threadId, watchId: crypto.randomUUID(), listeners: new Set() }
    watches.set(key, watch)
    declareWatch(watch)
  }
  const { watchId, listeners } = watch
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0 || watches.get(key)?.watchId !== watchId) return
    watches.delete(key)
    senders.get(ownerId)?.({ type: 'agent-vision-unwatch', watchId })
  }
}

/** The owner's socket opened, or closed: then without a sender. Watches go on over the next socket. */
export function setAgentVisionSender(ownerId: OwnerId, send: SendToHost | undefined): void {
  if (!send) {
    senders.delete(ownerId)
    return
  }
  senders.set(ownerId, send)
  for (const watch of watches.values()) if (watch.ownerId === ownerId) declareWatch(watch)
}

/** Whether frames of this owner can come by themselves, so that nobody needs to ask. */
export function hasAgentVisionSender(ownerId: OwnerId): boolean {
  return senders.has(ownerId)
}

/** False when the frame belongs to nobody here. */
export function deliverAgentVisionFrame(ownerId: OwnerId, frame: { type: string }): boolean {
  if (!isAgentVisionFrame(frame)) return false
  for (const watch of watches.values()) {
    if (watch.ownerId !== ownerId || watch.watchId !== frame.watchId) continue
    for (const listener of watch.listeners) listener(frame)
    return true
  }
  return false
}

/** Sockets offer all that they don't read themselves; frames of this type were checked on arrival. */
function isAgentVisionFrame(frame: { type: string }): frame is AgentVisionFrame {
  return frame.type === 'agent-vision-frame'
}

function declareWatch({ ownerId, threadId, watchId }: AgentVisionWatch): void {
  senders.get(ownerId)?.({ type: 'agent-vision-watch', version: 1, threadId, watchId })
}
