/** The docks (panels with information about a thread) in their default order. */
export const THREAD_DOCK_IDS = [
  'vision',
  'goal',
  'plan',
  'agents',
  'backgroundTasks',
  'images',
  'files',
  'artifacts',
  'info',
  'context',
  'usage',
] as const
export type ThreadDockId = (typeof THREAD_DOCK_IDS)[number]

/**
 * Completes a stored order of docks (panels with information about a thread). Docks that were added in later
 * versions go beside related ones, and all others to the end.
 */
export function normalizeThreadDocksOrder<Id extends string>(order: readonly Id[]): (Id | ThreadDockId)[] {
  const ids: (Id | ThreadDockId)[] = [...new Set(order)]
  insertBeside(ids, 'artifacts', 'images', 1)
  insertBeside(ids, 'files', 'artifacts', 0)
  insertBeside(ids, 'info', 'context', 0)
  return [...ids, ...THREAD_DOCK_IDS.filter((id) => !ids.includes(id))]
}

function insertBeside(ids: string[], missing: ThreadDockId, neighbour: ThreadDockId, offset: 0 | 1): void {
  const index = ids.indexOf(neighbour)
  if (index >= 0 && !ids.includes(missing)) ids.splice(index + offset, 0, missing)
}
