import type { AgentVisionFrame, HostSocketClientMessage } from '../../contracts/wire/frames.ts'

/*
 * While an agent uses a screen, its host can stream what the agent sees. Several views may watch the same
 * thread, but only one watch is sent to the host.
 */

/** The connection key of a paired host, or undefined for the window's own back end. */
type OwnerId = string | undefined
type AgentVisionListener = (frame: AgentVisionFrame) => void
/** Sends over the host's socket. Returns false if the socket is closed. */
type SendToHost = (message: HostSocketClientMessage) => boolean

interface AgentVisionWatch {
  readonly ownerId: OwnerId
  readonly threadId: string
  readonly watchId: string
  readonly listeners: Set<AgentVisionListener>
}

const watches = new Map<string, AgentVisionWatch>()
const senders = new Map<OwnerId, SendToHost>()

/**
 * Starts watching what a thread's agent sees. `threadId` is the host's own id of the thread. Returns a
 * function that stops this.
 */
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

/**
 * Call when the host's socket opens, and without `send` when it closes. Existing watches are sent again over
 * the next socket.
 */
export function setAgentVisionSender(ownerId: OwnerId, send: SendToHost | undefined): void {
  if (!send) {
    senders.delete(ownerId)
    return
  }
  senders.set(ownerId, send)
  for (const watch of watches.values()) if (watch.ownerId === ownerId) declareWatch(watch)
}

/** Whether the host can push pictures of what the agent sees, so that callers don't need to poll. */
export function hasAgentVisionSender(ownerId: OwnerId): boolean {
  return senders.has(ownerId)
}

/**
 * Passes a picture of what the agent sees to the views that watch its thread. Returns false if there are
 * none.
 */
export function deliverAgentVisionFrame(ownerId: OwnerId, frame: { type: string }): boolean {
  if (!isAgentVisionFrame(frame)) return false
  for (const watch of watches.values()) {
    if (watch.ownerId !== ownerId || watch.watchId !== frame.watchId) continue
    for (const listener of watch.listeners) listener(frame)
    return true
  }
  return false
}

/** Checking the type is enough, since frames of this type were validated on arrival. */
function isAgentVisionFrame(frame: { type: string }): frame is AgentVisionFrame {
  return frame.type === 'agent-vision-frame'
}

function declareWatch({ ownerId, threadId, watchId }: AgentVisionWatch): void {
  senders.get(ownerId)?.({ type: 'agent-vision-watch', version: 1, threadId, watchId })
}
