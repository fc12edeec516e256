import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'

/** A few pages. More would crowd out the task that the agent was given. */
const MAX_LENGTH = 12_000

/** What a new session is told of earlier ones: what comes first counts most. Nothing when there is nothing. */
export function memoryBriefing(entries: readonly MemoryEntry[]): string | undefined {
  let left = MAX_LENGTH
  const lines: string[] = []
  for (const { body } of entries) {
    const line = `- ${body.trim().replaceAll('\n', '\n  ')}`
    // A long note must not silence those after it.
    if (line.length >= left) continue
    left -= line.length + 1
    lines.push(line)
  }
  if (lines.length === 0) return undefined
  return `The user wants you to remember this, from earlier conversations:\n\n${lines.join('\n')}`
}
