import type { RuntimeItem } from '../items/types.ts'

/**
 * Prepares a page of history for a thread, whose newer items are `later`. Errors since the last message have had their
 * say; older ones tell why a message got no answer. Runs of small steps stay single items: the timeline shows them as
 * one row by itself, and searches, forks and turns find items by their ids.
 */
export function groupActivityItems(
  items: readonly RuntimeItem[],
  later: Readonly<Record<string, RuntimeItem>> = {},
): RuntimeItem[] {
  const isPrompt = ({ type }: RuntimeItem) => type === 'user_message'
  const lastPrompt = Object.values(later).some(isPrompt) ? items.length : items.findLastIndex(isPrompt)
  return items.filter(({ type }, index) => type !== 'error' || index < lastPrompt)
}
