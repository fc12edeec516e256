import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { Placement } from '../../state/projects/reorderIds.ts'
import {
  FLAT_THREAD_SORT_GROUP,
  PROJECT_ENTRIES_SORT_GROUP,
  type SidebarRowSource,
  type ThreadDragSource,
} from './dragData.ts'

export type SortEnd = {
  initialIndex: number
  index: number
  /**
   * The last row that the dragged row has passed. Used instead of the indexes if possible, because these also
   * count rows of other kinds in the same list.
   */
  passed: SidebarRowSource | null
}

export type ReorderTarget = { targetId: string; placement: Placement }

export function projectReorderTarget(
  projectIds: readonly string[],
  projectId: string,
  { initialIndex, index, passed }: SortEnd,
): ReorderTarget | null {
  if (passed?.type === 'project' && passed.projectId !== projectId) {
    const from = projectIds.indexOf(projectId)
    const to = projectIds.indexOf(passed.projectId)
    return from < 0 || to < 0 ? null : beside(passed.projectId, from, to)
  }
  const targetId = projectIds[index]
  if (initialIndex === index || targetId === undefined || targetId === projectId) return null
  return beside(targetId, initialIndex, index)
}

export function threadReorderTarget(
  threads: readonly Pick<Thread, 'id' | 'projectId' | 'worktreePath' | 'done' | 'starred' | 'archived'>[],
  source: ThreadDragSource,
  { initialIndex, index, passed }: SortEnd,
): ReorderTarget | null {
  if (source.sortDisabled) return null
  if (passed?.type === 'thread' && sortsWith(source, passed)) {
    return beside(passed.threadId, source.sortIndex ?? initialIndex, passed.sortIndex ?? index)
  }
  if (isFlat(source) || initialIndex === index) return null
  const spansWorktrees = source.sortGroup?.startsWith(PROJECT_ENTRIES_SORT_GROUP)
  const target = threads
    .filter(({ projectId, done, archived }) => projectId === source.projectId && !done && !archived)
    .filter(({ worktreePath }) => spansWorktrees || (worktreePath ?? '') === (source.worktreePath ?? ''))
    .toSorted((one, other) => Number(other.starred ?? false) - Number(one.starred ?? false))[index]
  return target && target.id !== source.threadId ? beside(target.id, initialIndex, index) : null
}

export const isFlat = ({ sortGroup }: ThreadDragSource): boolean => sortGroup === FLAT_THREAD_SORT_GROUP

function sortsWith(source: ThreadDragSource, other: ThreadDragSource): boolean {
  return (
    other.threadId !== source.threadId &&
    !other.sortDisabled &&
    (other.projectId === source.projectId || isFlat(source)) &&
    (source.sortGroup === undefined || other.sortGroup === source.sortGroup)
  )
}

const beside = (targetId: string, from: number, to: number): ReorderTarget => ({
  targetId,
  placement: from < to ? 'after' : 'before',
})
