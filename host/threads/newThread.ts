import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'

type Chosen = Pick<Thread, 'id' | 'projectId' | 'title' | 'agentKind' | 'config'>
type Filed = 'agentInstanceId' | 'worktreePath' | 'worktreeBranch' | 'workspaceId'

/** The row of a thread that nothing has happened in. */
export function newThread(
  { id, projectId, title, agentKind, config }: Chosen,
  { agentInstanceId, worktreePath, worktreeBranch, workspaceId }: Partial<Pick<Thread, Filed>>,
): Thread {
  const now = new Date().toISOString()
  return {
    id,
    projectId,
    title,
    agentKind,
    config,
    // Its start comes by itself, and may never come.
    status: 'inactive',
    attention: 'none',
    // Whatever became of its last agent, a thread can always be given a new one.
    canResumeWithConfig: true,
    archived: false,
    done: false,
    starred: false,
    presentationMode: 'gui',
    threadStatusSource: 'server',
    createdAt: now,
    updatedAt: now,
    ...(workspaceId && { workspaceId }),
    ...(agentInstanceId && { agentInstanceId }),
    ...(worktreePath && { worktreePath }),
    ...(worktreeBranch && { worktreeBranch }),
  }
}
