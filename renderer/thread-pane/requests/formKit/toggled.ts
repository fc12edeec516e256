/** The list without the id, or with it at the end: choices stay in the order in which they were made. */
export function toggled(ids: readonly string[], id: string): string[] {
  return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]
}
