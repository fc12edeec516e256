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
 * Sends each paired host the list of its threads that this window watches, while its socket is open. The
 * initial list is part of the socket's address.
 */

/** How many watched threads a host accepts. If there are more, only the most recent ones are sent. */
export const MAX_THREAD_ITEM_INTERESTS = 200

/** Sends a message to the host. Returns false if that isn't possible. */
export type HostMessageSender = (message: HostSocketClientMessage) => boolean

interface Wire {
  send: HostMessageSender
  /** The ids of the watched threads, as they were last sent to the host. */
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

/** Returns the host's own ids of its watched threads. */
export function interestedThreadIds(connectionKey: string): string[] {
  return watchedThreadIds(connectionKey).slice(0, MAX_THREAD_ITEM_INTERESTS)
}

/**
 * Keeps a host informed about the threads that this window watches. `sentIds` are the ids that were already
 * part of the socket's address.
 */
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
  // If sending fails, keep `sentIds`, so that the list of watched threads is sent again after the next
  // change.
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
