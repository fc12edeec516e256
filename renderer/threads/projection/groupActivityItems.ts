import type { RuntimeItem } from '../runtime/types.ts'

/**
 * Prepares a page of history for a thread. Its errors have had their say. Runs of small steps stay single items:
 * the timeline shows them as one row by itself, and searches, forks and turns find items by their ids.
 */
export function groupActivityItems(items: readonly RuntimeItem[]): RuntimeItem[] {
  return items.filter(({ type }) => type !== 'error')
}
