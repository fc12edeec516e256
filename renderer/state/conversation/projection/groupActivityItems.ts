import type { RuntimeItem } from '../items/types.ts'

/**
 * Prepares a page of a thread's history for the timeline. `later` contains the thread's newer items. Drops
 * errors after the last user message, because they must not be shown to the user again. Earlier errors stay,
 * to explain why a message got no answer. Small steps aren't grouped here: the timeline does that itself, and
 * searches, forks and turns find items by their ids.
 */
export function groupActivityItems(
  items: readonly RuntimeItem[],
  later: Readonly<Record<string, RuntimeItem>> = {},
): RuntimeItem[] {
  const isPrompt = ({ type }: RuntimeItem) => type === 'user_message'
  const lastPrompt = Object.values(later).some(isPrompt) ? items.length : items.findLastIndex(isPrompt)
  return items.filter(({ type }, index) => type !== 'error' || index < lastPrompt)
}
