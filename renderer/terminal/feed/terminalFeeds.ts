import type { HostSocketFrame } from '../../contracts/wire/frames.ts'
import { type TerminalFeedCallbacks, type TerminalSender, TerminalWatchFeed } from './TerminalWatchFeed.ts'

/**
 * Each host has one feed, through which its terminals' output arrives. This is the id for a desktop window's
 * own host. All other feeds use their host's connection key.
 */
export const managedTerminalFeedId = 'managed'

const feeds = new Map<string, TerminalWatchFeed>()
type ExitListener = (terminalId: string, exitCode: number | null) => void

const exitListeners = new Set<ExitListener>()
const legListeners = new Set<() => void>()
let isLegActive = false

function feedOf(feedId: string): TerminalWatchFeed {
  const feed = feeds.get(feedId) ?? new TerminalWatchFeed()
  feeds.set(feedId, feed)
  return feed
}

export function setRemoteTerminalSocketSender(
  feedId: string,
  sender: TerminalSender | null,
  capabilities?: { cursorSyncVersion?: 1 | 2 },
): void {
  feedOf(feedId).setSender(sender, capabilities)
}

export function watchRemoteTerminal(
  feedId: string,
  terminalId: string,
  callbacks: TerminalFeedCallbacks,
): () => void {
  return feedOf(feedId).watch(terminalId, callbacks)
}

/** Handles a message from a host. Returns false if it isn't about terminals. */
export function handleRemoteTerminalServerMessage(feedId: string, frame: HostSocketFrame): boolean {
  return feedOf(feedId).handleServerMessage(frame)
}

/** Handles the events of a host that report the restart or exit of a terminal. Ignores all others. */
export function noteTerminalEvent(
  feedId: string,
  event: { type: string; threadId?: unknown; exitCode?: unknown },
): void {
  const { type, threadId, exitCode } = event
  if (typeof threadId !== 'string') return
  if (type === 'thread-reset') feeds.get(feedId)?.emitReset(threadId)
  if (type !== 'thread-exited') return
  const code = typeof exitCode === 'number' ? exitCode : null
  feeds.get(feedId)?.emitExited(threadId, code)
  for (const listener of exitListeners) listener(threadId, code)
}

/** Calls the listener for each terminal that exits on any host, after the terminal's watchers. */
export function onRemoteTerminalExited(listener: ExitListener): () => void {
  exitListeners.add(listener)
  return () => exitListeners.delete(listener)
}

export function resetRemoteTerminalFeed(feedId: string): void {
  feeds.get(feedId)?.reset()
  feeds.delete(feedId)
}

/** Sets whether a desktop window has a socket to its own host. */
export function setManagedLoopbackTerminalLeg(isActive: boolean): void {
  if (isActive === isLegActive) return
  isLegActive = isActive
  if (!isActive) resetRemoteTerminalFeed(managedTerminalFeedId)
  for (const listener of Array.from(legListeners)) listener()
}

export const isManagedLoopbackTerminalLegActive = (): boolean => isLegActive

export function followManagedLoopbackTerminalLeg(listener: () => void): () => void {
  legListeners.add(listener)
  return () => legListeners.delete(listener)
}
