/**
 * Parses a title that summarizes work, such as "3 reads, 2 edits". Returns the group of words with the
 * highest count, or the first of those in `order` if there are several. Undefined if any part of the title
 * has another form.
 */
export function largestCountedGroup<Group extends string>(
  text: string,
  groupOfWord: (word: string) => Group | undefined,
  order: readonly Group[],
): Group | undefined {
  const counts = new Map<Group, number>()
  const parts = text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean)
  for (const part of parts) {
    const [, digits, word] = /^(\d+)\s+([a-z]+)$/i.exec(part) ?? []
    const group = word && groupOfWord(word.toLowerCase())
    const count = Number(digits)
    if (!group || !Number.isFinite(count)) return undefined
    counts.set(group, (counts.get(group) ?? 0) + count)
  }
  const highest = Math.max(...counts.values())
  return order.find((group) => counts.get(group) === highest)
}
