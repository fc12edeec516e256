import type {
  RuntimeEvent,
  RuntimeEventBatch,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { errorItem } from '../agents/updateMapper.ts'
import { shortenStream } from '../history/shortenStream.ts'
import { isTooDeep } from '../isTooDeep.ts'

/**
 * Clients accept frames of up to 8 million characters. The difference is room for the data around the
 * content.
 */
export const MAX_FRAME_CONTENT = 7_500_000
/** The most output of a command that is sent at once. Nobody can read more, so the rest is left out. */
const MAX_OUTPUT_AT_ONCE = 64_000

/** Merges an agent's events where possible, and cuts content that is too large to be stored and sent. */
export function fitEvents(threadId: string, events: readonly RuntimeEvent[]): RuntimeEvent[] {
  return joinDeltas(events).flatMap((event) => {
    if (event.type === 'content.delta') return { ...event, delta: shortenDelta(event) }
    if (fitsFrame(event)) return event
    // Drop the content, which is too large, but not the end of the item. Otherwise, the item would show as
    // running forever.
    const end = event.type === 'item.completed' ? [{ type: event.type, threadId, itemId: event.itemId }] : []
    return [...end, ...leftOutNotice(threadId)]
  })
}

export function fitsFrame(value: unknown): boolean {
  return !isTooDeep(value) && JSON.stringify(value).length <= MAX_FRAME_CONTENT
}

export function leftOutNotice(threadId: string): RuntimeEvent[] {
  return errorItem(threadId, { message: 'The agent sent something too large to keep. It was left out.' })
}

/** Splits batches into as many frames as they need, in order. */
export function splitIntoFrames(batches: readonly RuntimeEventBatch[]): RuntimeEventBatch[][] {
  const frames: { threadId: string; events: RuntimeEvent[] }[][] = []
  let room = 0
  for (const { threadId, events } of batches) {
    for (const event of events) {
      const length = JSON.stringify(event).length + 1
      if (length > room) {
        frames.push([])
        room = MAX_FRAME_CONTENT
      }
      room -= length
      const frame = frames.at(-1)!
      const last = frame.at(-1)
      if (last?.threadId === threadId) last.events.push(event)
      else frame.push({ threadId, events: [event] })
    }
  }
  return frames
}

/** Merges consecutive deltas of the same text into one event. */
function joinDeltas(events: readonly RuntimeEvent[]): RuntimeEvent[] {
  const joined: RuntimeEvent[] = []
  for (const event of events) {
    const last = joined.at(-1)
    const continues =
      event.type === 'content.delta' &&
      last?.type === 'content.delta' &&
      last.itemId === event.itemId &&
      last.stream === event.stream
    if (!continues) joined.push(event)
    else if (event.replace) joined[joined.length - 1] = event
    else joined[joined.length - 1] = { ...last, delta: last.delta + event.delta }
  }
  return joined
}

/**
 * Shortens the output of commands that print as fast as they can. The whole output would keep the host, the
 * disk and the windows busy with text that nobody reads.
 */
function shortenDelta({ stream, delta, replace }: Extract<RuntimeEvent, { type: 'content.delta' }>): string {
  if (stream !== 'command_output' || delta.length <= MAX_OUTPUT_AT_ONCE || replace)
    return shortenStream(delta)
  const dropped = delta.length - MAX_OUTPUT_AT_ONCE
  return `\n[... ${dropped} characters left out ...]\n${delta.slice(-MAX_OUTPUT_AT_ONCE)}`
}
