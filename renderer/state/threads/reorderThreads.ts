import type { Thread } from '../../contracts/records/threads/thread.ts'
import { type Placement, reorderIds } from '../projects/reorderIds.ts'

/*
 * The list contains the threads of all projects. Moving a thread within its project must not shift the
 * others, so the project's threads are redistributed over the positions that they already have.
 */

/** Moves a thread before or after another one of its project. Returns the same list if nothing moves. */
export function reorderThreadsWithinProject(
  threads: Thread[],
  movedId: string,
  targetId: string,
  placement: Placement,
): Thread[] {
  const moved = threads.find(({ id }) => id === movedId)
  const siblings = threads.filter(({ projectId }) => projectId === moved?.projectId)
  const ids = siblings.map(({ id }) => id)
  const order = reorderIds(ids, movedId, targetId, placement)
  return order === ids ? threads : refillProject(threads, siblings, order)
}

/** Moves several threads of one project together, keeping their order. Ids of other projects are ignored. */
export function reorderThreadBlockWithinProject(
  threads: Thread[],
  blockIds: readonly string[],
  targetId: string,
  placement: Placement,
): Thread[] {
  const block = new Set(blockIds)
  const anchor = threads.find(({ id }) => block.has(id))
  if (!anchor || block.has(targetId)) return threads
  const siblings = threads.filter(({ projectId }) => projectId === anchor.projectId)
  const others = siblings.filter(({ id }) => !block.has(id)).map(({ id }) => id)
  if (!others.includes(targetId)) return threads
  const moving = siblings.filter(({ id }) => block.has(id)).map(({ id }) => id)
  const index = others.indexOf(targetId) + (placement === 'after' ? 1 : 0)
  return refillProject(threads, siblings, [...others.slice(0, index), ...moving, ...others.slice(index)])
}

/** Moves a thread in a single list of all projects, where it simply takes its new position. */
export function reorderThreadsAcrossProjectsList(
  threads: Thread[],
  movedId: string,
  targetId: string,
  placement: Placement,
): Thread[] {
  const ids = threads.map(({ id }) => id)
  const order = reorderIds(ids, movedId, targetId, placement)
  return order === ids ? threads : refillProject(threads, threads, order)
}

function refillProject(threads: Thread[], siblings: Thread[], order: string[]): Thread[] {
  const byId = new Map(siblings.map((thread) => [thread.id, thread]))
  let next = 0
  const refilled = threads.map((thread) =>
    byId.has(thread.id) ? (byId.get(order[next++] ?? '') ?? thread) : thread,
  )
  return refilled.every((thread, index) => thread === threads[index]) ? threads : refilled
}
