/**
 * The names of efforts, from the lowest to the highest. "default" is in the middle, because it stands for a
 * model's normal effort.
 */
const order = ['off', 'none', 'minimal', 'low', 'default', 'medium', 'high', 'xhigh', 'max']

/** Maps the different spellings of an effort to one name. */
export function normalizeEffort(effort: string): string {
  const name = effort.trim().toLowerCase()
  return name === 'extra-high' || name === 'extra_high' || name === 'very-high' ? 'xhigh' : name
}

/** Sorts from lowest to highest. Unknown names come last, in their original order. */
export function sortEfforts(efforts: readonly string[]): string[] {
  const rank = (effort: string) => {
    const index = order.indexOf(normalizeEffort(effort))
    return index === -1 ? order.length : index
  }
  return efforts.toSorted((a, b) => rank(a) - rank(b))
}
