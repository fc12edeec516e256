import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'

/** A few pages. More would crowd out the task that the agent was given. */
const MAX_LENGTH = 12_000

/** The beginning of a long note is worth telling when at least this much of it has room. */
const SHORTEST_PART = 500

/** What a new session is told of earlier ones: what comes first counts most. Nothing when there is nothing. */
export function memoryBriefing(entries: readonly MemoryEntry[]): string | undefined {
  // What was learned this week must not push out a rule that the user wrote in spring.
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
  // A long note must not silence those after it, so it has the room that they leave.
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
