/** The docks that say something about a thread, in the order in which they stand unless the user moves them. */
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

/** Completes a stored order: docks that came later stand beside their relatives, the rest at the end. */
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
