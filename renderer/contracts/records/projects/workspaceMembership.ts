import type { Project } from './project.ts'
import type { Thread } from '../threads/thread.ts'

/**
 * What is filed nowhere, or under a workspace that no longer exists, shows in every workspace: a filter must never
 * make work unreachable.
 */
export function projectInWorkspace(
  project: Pick<Project, 'workspaceId'>,
  workspaceId: string | undefined,
  knownWorkspaceIds: ReadonlySet<string>,
): boolean {
  return isFiledUnder(project.workspaceId, workspaceId, knownWorkspaceIds)
}

/** Most threads are filed with their project; only those outside any folder have a workspace of their own. */
export function threadInWorkspace(
  thread: Pick<Thread, 'workspaceId'>,
  workspaceId: string | undefined,
  knownWorkspaceIds: ReadonlySet<string>,
): boolean {
  return isFiledUnder(thread.workspaceId, workspaceId, knownWorkspaceIds)
}

function isFiledUnder(
  own: string | undefined,
  asked: string | undefined,
  known: ReadonlySet<string>,
): boolean {
  return !asked || !own || !known.has(own) || own === asked
}
