import type { RuntimeItem } from '../items/types.ts'

/**
 * Prepares a page of a thread's history for the timeline. Removes errors after the user's last message,
 * because the user must not see them again. Earlier errors stay, because they explain why a message got no
 * answer. `later` contains the thread's newer items.
 *
 * Despite the name, small steps aren't grouped here. The timeline does that itself, and searches, forks and
 * turns must find each item by its id.
 */
export function groupActivityItems(
  items: readonly RuntimeItem[],
  later: Readonly<Record<string, RuntimeItem>> = {},
): RuntimeItem[] {
  const isPrompt = ({ type }: RuntimeItem) => type === 'user_message'
  const lastPrompt = Object.values(later).some(isPrompt) ? items.length : items.findLastIndex(isPrompt)
  return items.filter(({ type }, index) => type !== 'error' || index < lastPrompt)
}
