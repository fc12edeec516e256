import { locationAtPath, type ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'

export type LocatedThread = { thread: Thread; projectLocation: ProjectLocation }

/** A thread and the folder it works in. Undefined if the thread or its project no longer exists. */
export function locateThread(threadId: string): LocatedThread | undefined {
  const { threads, projects } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  const project = thread && projects.find(({ id }) => id === thread.projectId)
  return (
    project && { thread, projectLocation: resolveWorktreeLocation(project.location, thread.worktreePath) }
  )
}

export function resolveWorktreeLocation(location: ProjectLocation, worktreePath?: string): ProjectLocation {
  return worktreePath ? locationAtPath(location, worktreePath) : location
}
