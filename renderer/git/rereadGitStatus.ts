import { callHost } from '../runtime/bridge.ts'
import { beginStatusRead } from '../state/git/beginStatusRead.ts'
import { type ReviewTarget, setTargetStatus } from './reviewTarget.ts'

type Target = Pick<ReviewTarget, 'projectLocation' | 'storeKey' | 'isWorktree'>

const reads = new Map<string, { target: Target; isDirty: boolean }>()

/** Reads of one checkout never overlap: all that are asked for during one become a single further one. Never fails. */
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
