import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'

type Chosen = Pick<Thread, 'id' | 'projectId' | 'title' | 'agentKind' | 'config'>
type Filed = 'agentInstanceId' | 'worktreePath' | 'worktreeBranch' | 'workspaceId'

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
    // A new thread has no running agent. Callers start the agent separately, if at all.
    status: 'inactive',
    attention: 'none',
    // Whatever happened to its last agent, a thread can always continue with a new one.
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
