/** Removes the id, or adds it at the end, so that choices stay in the order in which they were made. */
export function toggled(ids: readonly string[], id: string): string[] {
  return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]
}
