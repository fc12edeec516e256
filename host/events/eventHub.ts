import { randomUUID } from 'node:crypto'
import type { HostEvent, PairedHostNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { askingDevice } from '../http/askingDevice.ts'

export type PublishedEvent = HostEvent | PairedHostNotice

/** A numbered event, serialised once for all sockets. With `onlyFor`, only this device gets its content. */
export type SentEvent = { seq: number; event: PublishedEvent; frame: string; onlyFor?: string | undefined }

export type EventHub = {
  /** Identifies this run of the host. Event numbers restart with each run. */
  readonly epoch: string
  /** The number of the newest event. */
  readonly seq: number
  /**
   * Numbers the event and sends it to every connected window. Store the change first, because windows may
   * load the changed data as soon as they get the event.
   */
  publish(event: PublishedEvent): void
  /**
   * Notifies users of what the host has done. If it was working on a request, only the device that sent the
   * request gets the notice. Otherwise, all devices do.
   */
  notify(notice: PublishedEvent, device?: string): void
  /** Returns all events after `seq`, or undefined if some of them are no longer kept. */
  since(seq: number): readonly SentEvent[] | undefined
  subscribe(listener: (event: SentEvent) => void): () => void
}

/**
 * How many events are kept: enough for a client that was disconnected for a few minutes. After that, the
 * client reads a new snapshot.
 */
const MAX_KEPT_EVENTS = 20_000
const MAX_KEPT_LENGTH = 16_000_000

export function createEventHub(): EventHub {
  const listeners = new Set<(event: SentEvent) => void>()
  let kept: SentEvent[] = []
  let first = 0
  let length = 0
  let seq = 0

  function send(event: PublishedEvent, onlyFor?: string) {
    seq += 1
    const sent = { seq, event, frame: JSON.stringify({ type: 'event', seq, event }), onlyFor }
    kept.push(sent)
    length += sent.frame.length
    while (first < kept.length && (kept.length - first > MAX_KEPT_EVENTS || length > MAX_KEPT_LENGTH)) {
      length -= kept[first]!.frame.length
      first += 1
    }
    // Drop old events in bulk, so that the array isn't copied for every new event.
    if (first * 2 > kept.length) {
      kept = kept.slice(first)
      first = 0
    }
    for (const listener of listeners) listener(sent)
  }

  return {
    epoch: randomUUID(),
    get seq() {
      return seq
    },
    publish: (event) => send(event),
    notify: (notice, device = askingDevice()) => send(notice, device),
    since(after) {
      if (after > seq) return undefined
      const missing = seq - after
      return missing <= kept.length - first ? kept.slice(kept.length - missing) : undefined
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}
