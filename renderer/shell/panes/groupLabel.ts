import type { Thread } from '../../contracts/records/threads/thread.ts'

/** Returns the group's name, or the title of its first thread. */
export function groupLabel(threads: readonly Thread[], groupId: string): string | undefined {
  const first = threads.find((thread) => thread.groupId === groupId)
  return first && (first.groupName || first.title)
}
