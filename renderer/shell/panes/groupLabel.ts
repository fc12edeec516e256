import type { Thread } from '../../contracts/records/threads/thread.ts'

/** A group that nobody has named goes by its first thread. */
export function groupLabel(threads: readonly Thread[], groupId: string): string | undefined {
  const first = threads.find((thread) => thread.groupId === groupId)
  return first && (first.groupName || first.title)
}
