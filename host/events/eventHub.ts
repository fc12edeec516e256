import { randomUUID } from 'node:crypto'
import type { HostEvent, PairedHostNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'

export type PublishedEvent = HostEvent | PairedHostNotice

/** One numbered event, turned into text once for all sockets. */
export type SentEvent = { seq: number; event: PublishedEvent; frame: string }

export type EventHub = {
  /** Names the numbering: it starts anew with every run of the host. */
  readonly epoch: string
  /** The number of the newest event. */
  readonly seq: number
  /** Numbers an event and hands it to every connected window. What it tells must be stored already. */
  publish(event: PublishedEvent): void
  /** Every event after `seq`, or nothing when some of them are no longer kept. */
  since(seq: number): readonly SentEvent[] | undefined
  subscribe(listener: (event: SentEvent) => void): () => void
}

/** Enough for a client that was away for some minutes; after that it reads the snapshot again. */
const MAX_KEPT_EVENTS = 20_000
const MAX_KEPT_LENGTH = 16_000_000

export function createEventHub(): EventHub {
  const listeners = new Set<(event: SentEvent) => void>()
  let kept: SentEvent[] = []
  let first = 0
  let length = 0
  let seq = 0

  return {
    epoch: randomUUID(),
    get seq() {
      return seq
    },
    publish(event) {
      seq += 1
      const sent = { seq, event, frame: JSON.stringify({ type: 'event', seq, event }) }
      kept.push(sent)
      length += sent.frame.length
      while (first < kept.length && (kept.length - first > MAX_KEPT_EVENTS || length > MAX_KEPT_LENGTH)) {
        length -= kept[first]!.frame.length
        first += 1
      }
      // Taking them off the front one by one would copy the array each time.
      if (first * 2 > kept.length) {
        kept = kept.slice(first)
        first = 0
      }
      for (const listener of listeners) listener(sent)
    },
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
