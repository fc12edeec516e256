/** Where an agent names no effort for a model's usual form, that lies in the middle. */
const order = ['off', 'none', 'minimal', 'low', 'default', 'medium', 'high', 'xhigh', 'max']

/** Agents spell the same effort differently. */
export function normalizeEffort(effort: string): string {
  const name = effort.trim().toLowerCase()
  return name === 'extra-high' || name === 'extra_high' || name === 'very-high' ? 'xhigh' : name
}

/** From least to most; names we don't know come last, in the order given. */
export function sortEfforts(efforts: readonly string[]): string[] {
  const rank = (effort: string) => {
    const index = order.indexOf(normalizeEffort(effort))
    return index === -1 ? order.length : index
  }
  return efforts.toSorted((a, b) => rank(a) - rank(b))
}
