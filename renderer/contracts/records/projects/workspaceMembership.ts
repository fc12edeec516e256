import type { Project } from './project.ts'
import type { Thread } from '../threads/thread.ts'

/**
 * Whether the workspace's filter shows the project. Projects without a workspace, or whose workspace no
 * longer exists, show in every workspace: a filter must never make work unreachable.
 */
export function projectInWorkspace(
  project: Pick<Project, 'workspaceId'>,
  workspaceId: string | undefined,
  knownWorkspaceIds: ReadonlySet<string>,
): boolean {
  return isFiledUnder(project.workspaceId, workspaceId, knownWorkspaceIds)
}

/**
 * Whether the workspace's filter shows a thread. Only for threads outside any folder, which have a workspace
 * of their own. All others belong to the workspace of their project.
 */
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
