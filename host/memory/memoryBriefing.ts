import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'

/** An agent gets at most this many characters of notes, a few pages. More would distract it from its task. */
const MAX_LENGTH = 12_000

/** If there is no room for a whole note, it is only cut if at least this many characters remain. */
const SHORTEST_PART = 500

/** Returns the notes for a new session, most important first, or undefined if there are none. */
export function memoryBriefing(entries: readonly MemoryEntry[]): string | undefined {
  // Notes that were learned recently must not displace rules that the user has written.
  const rank = ({ pinned, lockedByUser }: MemoryEntry) => (pinned ? 0 : lockedByUser ? 1 : 2)
  const notes = entries
    .toSorted((a, b) => rank(a) - rank(b))
    .map(({ body }) => `- ${body.trim().replaceAll('\n', '\n  ')}`)
  let left = MAX_LENGTH
  const fits = (note: string) => {
    if (note.length >= left) return false
    left -= note.length + 1
    return true
  }
  // First include every note that fits completely. The first one that is too long is then cut to fill the
  // rest.
  const whole = new Set(notes.filter(fits))
  const lines = notes.flatMap((note) => {
    if (whole.has(note)) return [note]
    if (left < SHORTEST_PART) return []
    const part = `${note.slice(0, left - 1)}…`
    left = 0
    return [part]
  })
  if (lines.length === 0) return undefined
  return `The user wants you to remember this, from earlier conversations:\n\n${lines.join('\n')}`
}
