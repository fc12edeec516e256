import type { InterruptedTurn, Thread } from '../../renderer/contracts/records/threads/thread.ts'

/** What a thread tells of its turn once the host has ended in the middle of it. */
export function turnCutByHost({ activeTurnStartedAt: startedAt, status }: Thread): InterruptedTurn {
  const wasWaiting = status === 'needs_approval' || status === 'needs_reply'
  return { ...(startedAt && { startedAt }), reason: 'host_stopped', ...(wasWaiting && { wasWaiting }) }
}
