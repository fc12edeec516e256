import type { InterruptedTurn, Thread } from '../../renderer/contracts/records/threads/thread.ts'

/** Describes a turn that was cut off by the end of the host. */
export function turnCutByHost({ activeTurnStartedAt: startedAt, status }: Thread): InterruptedTurn {
  const wasWaiting = status === 'needs_approval' || status === 'needs_reply'
  return { ...(startedAt && { startedAt }), reason: 'host_stopped', ...(wasWaiting && { wasWaiting }) }
}
