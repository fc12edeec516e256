import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { git } from './git.ts'
import { findRepository, requireRepository } from './repository.ts'

/**
 * Throws if an agent is working in a checkout that has changes. Call this before moving all changes
 * elsewhere, or the agent's would disappear while it is working.
 */
export async function refuseToMoveChangesUnderAgents(
  host: Pick<HostContext, 'catalog'>,
  folder: string,
  movingThreadId?: string,
): Promise<void> {
  const thread = await findAgentAtWork(host, folder, movingThreadId)
  if (!thread || (await git(folder, ['status', '--porcelain'])) === '') return
  const { title, status } = thread
  const isWaiting = status === 'needs_approval' || status === 'needs_reply'
  const message = isWaiting
    ? `The agent of "${title}" is waiting for you in this folder, and its changes would be moved as well. Answer or stop it first.`
    : `The agent of "${title}" is working in this folder, and its changes would be moved as well. Wait until it has finished.`
  throw new HostError(409, 'agent_at_work', message)
}

/**
 * Throws if an agent is working in a checkout. Call this before switching branches: the agent wouldn't
 * notice, and would commit to the other branch.
 */
export async function refuseToSwitchUnderAgents(
  host: Pick<HostContext, 'catalog'>,
  folder: string,
): Promise<void> {
  const thread = await findAgentAtWork(host, folder)
  if (!thread) return
  const message = `The agent of "${thread.title}" has not finished in this folder, and its work would end up on the other branch. Wait for it or stop it first.`
  throw new HostError(409, 'agent_at_work', message)
}

async function findAgentAtWork(
  { catalog }: Pick<HostContext, 'catalog'>,
  folder: string,
  movingThreadId?: string,
): Promise<Thread | undefined> {
  const { root } = await requireRepository(folder)
  for (const thread of catalog.threads()) {
    const { id, projectId, worktreePath, worktreeBranch } = thread
    // A thread that is still waiting for its worktree has no folder yet, so its agent can't be working here.
    const isPlaced = worktreePath !== undefined || worktreeBranch === undefined
    if (id === movingThreadId || !isPlaced || !isThreadAtWork(thread)) continue
    const project = catalog.project(projectId)
    const place = worktreePath ?? (project && locationHostPath(project.location))
    if (place !== undefined && (await findRepository(place))?.root === root) return thread
  }
  return undefined
}
