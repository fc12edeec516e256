import type { RuntimeEvent, RuntimeEventOf } from '../../../contracts/records/threads/runtimeEvent.ts'

/** Joins adjacent deltas of one stream, as long as the joined text stays within the limit. */
export function coalesceContentDeltas(events: readonly RuntimeEvent[], maxLength = Infinity): RuntimeEvent[] {
  const joined: RuntimeEvent[] = []
  // The last event in `joined`, if it was created here. More text can be appended to such an event, but the
  // caller's events must not be changed.
  let growing: RuntimeEventOf<'content.delta'> | undefined
  for (const event of events) {
    const last = joined.at(-1)
    if (event.type !== 'content.delta' || last?.type !== 'content.delta' || !isSameStream(last, event)) {
      joined.push(event)
      growing = undefined
    } else if (event.replace) {
      joined[joined.length - 1] = event
      growing = undefined
    } else if (last.delta.length + event.delta.length > maxLength) {
      joined.push(event)
      growing = undefined
    } else if (growing) {
      growing.delta += event.delta
    } else {
      growing = { ...last, delta: last.delta + event.delta }
      joined[joined.length - 1] = growing
    }
  }
  return joined
}

function isSameStream(a: RuntimeEventOf<'content.delta'>, b: RuntimeEventOf<'content.delta'>): boolean {
  return a.itemId === b.itemId && a.stream === b.stream
}
