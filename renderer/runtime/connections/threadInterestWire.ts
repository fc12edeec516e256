import type { HostSocketClientMessage } from '../../contracts/wire/frames.ts'
import { useDroppedRuntimeInterestsStore } from '../droppedRuntimeInterests.ts'
import {
  noteRendererEventInterestWireCoverage,
  snapshotRendererEventInterests,
  subscribeRendererEventInterests,
} from '../interests.ts'
import { parseRemoteEntityId, remoteThreadId } from '../values/remoteIds.ts'
import { PerHost } from './connectedHost.ts'

/*
 * Tells each paired host which of its threads this window watches, as long as its socket is open. The list a
 * socket starts with stands in its address.
 */

/** The most threads that a host takes; the newest interests come first. */
export const MAX_THREAD_ITEM_INTERESTS = 200

/** False when the message could not be sent. */
export type HostMessageSender = (message: HostSocketClientMessage) => boolean

interface Wire {
  send: HostMessageSender
  /** As the host knows it. */
  sentIds: readonly string[]
}

const wires = new PerHost<Wire>((_wire, connectionKey) => {
  noteRendererEventInterestWireCoverage(null, connectionKey)
  reportDropped(connectionKey, 0)
  if (wires.entries().length > 0) return
  unsubscribe?.()
  unsubscribe = undefined
})
let unsubscribe: (() => void) | undefined

/** The host's own ids of its watched threads. */
export function interestedThreadIds(connectionKey: string): string[] {
  return watchedThreadIds(connectionKey).slice(0, MAX_THREAD_ITEM_INTERESTS)
}

/** `sentIds`: what the socket's address already said. */
export function openThreadInterestWire(
  connectionKey: string,
  send: HostMessageSender,
  sentIds: readonly string[],
): void {
  const own: Wire = { send, sentIds }
  wires.set(connectionKey, own)
  unsubscribe ??= subscribeRendererEventInterests(() => {
    for (const [key, wire] of wires.entries()) sendInterests(key, wire)
  })
  noteCoverage(connectionKey, sentIds)
  sendInterests(connectionKey, own)
}

export function closeThreadInterestWire(connectionKey: string): void {
  wires.end(connectionKey)
}

function sendInterests(connectionKey: string, wire: Wire): void {
  const watched = watchedThreadIds(connectionKey)
  const threadIds = watched.slice(0, MAX_THREAD_ITEM_INTERESTS)
  reportDropped(connectionKey, watched.length - threadIds.length)
  const known = new Set(wire.sentIds)
  if (threadIds.length === known.size && threadIds.every((id) => known.has(id))) return
  // What was not sent stays to be sent: the next change tries again.
  if (!wire.send({ type: 'thread-item-interests', threadIds })) return
  wire.sentIds = threadIds
  noteCoverage(connectionKey, threadIds)
}

function watchedThreadIds(connectionKey: string): string[] {
  return snapshotRendererEventInterests().runtimeThreadIds.flatMap((threadId) => {
    const owner = parseRemoteEntityId(threadId, 'thread')
    return owner?.desktopId === connectionKey ? [owner.remoteId] : []
  })
}

function noteCoverage(connectionKey: string, hostThreadIds: readonly string[]): void {
  noteRendererEventInterestWireCoverage(
    hostThreadIds.map((id) => remoteThreadId(connectionKey, id)),
    connectionKey,
  )
}

function reportDropped(connectionKey: string, count: number): void {
  useDroppedRuntimeInterestsStore.getState().setDroppedRuntimeThreadCount(count, connectionKey)
}
