/*
 * Throws a 409 if an agent is at work in the same checkout as the folder and that checkout has
 * uncommitted changes. Threads are matched by repository root, so differing paths within one
 * checkout still count. The first match decides the outcome, whether it throws or returns.
 */
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { git } from './git.ts'
import { findRepository, requireRepository } from './repository.ts'

/** Before all changes leave a checkout for good: those of an agent at work there would vanish under its hands. */
export async function refuseOverAgents(
  { catalog }: Pick<HostContext, 'catalog'>,
  folder: string,
  movingThreadId?: string,
): Promise<void> {
  const { root } = await requireRepository(folder)
  for (const thread of catalog.threads()) {
    const { id, title, status, projectId, worktreePath, worktreeBranch } = thread
    // One that still waits for its worktree is nowhere yet.
    const isPlaced = worktreePath !== undefined || worktreeBranch === undefined
    if (id === movingThreadId || !isPlaced || !isThreadAtWork(thread)) continue
    const project = catalog.project(projectId)
    // A thread without its own worktree works in the project's folder. If the project isn't found
    // either, the thread is skipped.
    const place = worktreePath ?? (project && locationHostPath(project.location))
    if (place === undefined || (await findRepository(place))?.root !== root) continue
    // The status covers the whole checkout, so if it is empty, no other agent here has changes to
    // lose either.
    if ((await git(root, ['status', '--porcelain'])) === '') return
    const isWaiting = status === 'needs_approval' || status === 'needs_reply'
    const message = isWaiting
      ? `The agent of "${title}" waits for you in this folder, and its changes would be moved as well. Answer or stop it first.`
      : `The agent of "${title}" is at work in this folder, and its changes would be moved as well. Wait until it has finished.`
    throw new HostError(409, 'agent_at_work', message)
  }
}
