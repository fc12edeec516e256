import { callHost } from '../runtime/bridge.ts'
import { beginStatusRead } from '../state/git/beginStatusRead.ts'
import { refreshProjectGitStatus } from '../state/git/status/refreshProjectGitStatus.ts'
import { getTargetStatus, type ReviewTarget, setTargetStatus } from './reviewTarget.ts'

type Target = Pick<ReviewTarget, 'projectLocation' | 'storeKey' | 'isWorktree'>

const reads = new Map<string, { target: Target; isDirty: boolean }>()

/**
 * Reads a checkout's status again. Reads of one checkout never overlap: all requests during a read share the
 * next one. Never fails.
 */
export async function rereadGitStatus(target: Target): Promise<void> {
  const running = reads.get(target.storeKey)
  if (running) return void Object.assign(running, { target, isDirty: true })

  const read = { target, isDirty: true }
  reads.set(target.storeKey, read)
  while (read.isDirty) {
    read.isDirty = false
    const isNewest = beginStatusRead()
    const { projectLocation } = read.target
    const status = await callHost('getGitStatus', { projectLocation }).catch(() => undefined)
    if (status && isNewest(read.target.storeKey)) setTargetStatus(read.target, status)
  }
  reads.delete(target.storeKey)
}

/**
 * Reads a checkout's status again, and that of the project's other checkouts, which share its branches.
 * Contacts the remotes only with `fetchRemote`. Never fails.
 */
export async function rereadCheckouts(target: ReviewTarget, { fetchRemote = false } = {}): Promise<void> {
  // Read the local status first, so that the list of files doesn't wait for the network.
  await rereadGitStatus(target)
  await refreshProjectGitStatus(target.project, 'manual', 'full', {
    fetchRemote: fetchRemote && getTargetStatus(target)?.hasRemote,
  })
}
